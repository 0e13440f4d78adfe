# The rooms, from the ground up. A room may include those of its own storey and below; tests/house holds it to that.
set(TOVIX_STOREYS
    "platform/base"
    "platform/objects"
    "platform/common"
    "platform/pixels platform/geometry"
    "platform/raster platform/fonts"
    "platform/gdi platform/icm platform/codecs"
    "src/pixelops src/bitmaps"
    "src/colour"
    "src/fills"
    "src/lines"
    "src/devices src/render"
    "src/rendertarget")
string(REPLACE " " ";" TOVIX_ROOMS "${TOVIX_STOREYS}")
