# Scribus runs it: the Micrografx drawing "in.drw" as "in.png", at up to 300 dpi.
import scribus

margin = 2  # points

scribus.newDocument(scribus.PAPER_A4, (0, 0, 0, 0), scribus.PORTRAIT, 1, scribus.UNIT_POINTS, scribus.PAGE_1, 0, 1)
scribus.placeVectorFile("in.drw", 0, 0)  # the importer gives the page a size of its own
drawing = scribus.getAllObjects()[0]

# What stands out over the page would be cut.
fits = min((page - 2 * margin) / side for page, side in zip(scribus.getPageSize(), scribus.getSize(drawing)))
if fits < 1:
    scribus.scaleGroup(fits, drawing)
scribus.moveObjectAbs(margin, margin, drawing)

image = scribus.ImageExport()
image.type = "PNG"
image.dpi = int(min(300, 72 * 4800 / max(scribus.getPageSize())))
image.saveAs("in.png")
