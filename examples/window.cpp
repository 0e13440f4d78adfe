// A host with a real window, over XCB. The library knows no window system: it draws into a back buffer, and
// paints that onto a device context over memory which the host lends it. Showing the memory is the host's
// job. What the library asks the user is shown by the windows of TovixGDI::Dialogs.
#include "WindowPage.h"

#include <TovixGDI/Dialogs.h>
#include <TovixGDI/Filters.h>
#include <TovixGDI/Host.h>

#include <X11/keysym.h>
#include <xcb/xcb.h>

#include <cstdio>

using namespace TovixGDI;

namespace {

template <class Reply>
auto Own(Reply* reply) {
    return std::unique_ptr<Reply, decltype(&std::free)>(reply, std::free);
}

// The part that is the window system's
class Window {
public:
    Window(xcb_connection_t* server, const xcb_screen_t& screen, CSize size)
        : server(server), id(xcb_generate_id(server)), graphics(xcb_generate_id(server)) {
        const uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_KEY_PRESS |
                                XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_1_MOTION |
                                XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_create_window(server, depth, id, screen.root, 0, 0, size.cx, size.cy, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen.root_visual, XCB_CW_EVENT_MASK, &events);
        xcb_create_gc(server, graphics, id, 0, nullptr);
        const std::string_view title = "TovixGDI";
        xcb_change_property(server, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                            title.size(), title.data());
        xcb_map_window(server, id);
        Resize(size);
    }

    xcb_window_t GetId() const { return id; }

    CRect GetRect() const { return {0, 0, store->width, store->height}; }

    void Resize(CSize size) {
        memory.assign(size_t(size.cx) * size.cy, 0);
        store              = std::make_shared<TovixPixels::PixelStore>();
        store->layout      = TovixPixels::Layout::Bgr32;
        store->width       = size.cx;
        store->height      = size.cy;
        store->bits        = reinterpret_cast<BYTE*>(memory.data());
        store->stride      = 4 * size.cx;
        store->alphaCounts = false;
    }

    void Show(const CBitmap& backBuffer, CRect exposed) {
        if (!exposed.IntersectRect(exposed, GetRect()))
            return;
        CDC dc(store);
        dc.IntersectClipRect(exposed);
        backBuffer.PaintToDevice(&dc, 0, 0, store->width, store->height, 0, 0);

        const int rowsAtOnce = std::max(1, 200'000 / store->stride); // what every server takes
        for (int y = exposed.top; y < exposed.bottom; y += rowsAtOnce) {
            const int rows = std::min(rowsAtOnce, exposed.bottom - y);
            xcb_put_image(server, XCB_IMAGE_FORMAT_Z_PIXMAP, id, graphics, store->width, rows, 0, y, 0, depth,
                          rows * store->stride, store->GetView().Row(y));
        }
    }

    xcb_keysym_t GetSymbol(xcb_keycode_t key) const {
        const auto map =
            Own(xcb_get_keyboard_mapping_reply(server, xcb_get_keyboard_mapping(server, key, 1), nullptr));
        return map && map->keysyms_per_keycode > 0 ? *xcb_get_keyboard_mapping_keysyms(map.get()) : 0;
    }

    static constexpr int depth = 24;

private:
    xcb_connection_t*     server;
    xcb_window_t          id;
    xcb_gcontext_t        graphics;
    std::vector<uint32_t> memory;
    HBITMAP               store;
};

// The part that is the same on every system
class Viewer {
public:
    explicit Viewer(Window& window) : window(window) {
        screen.SetRenderContext(Kernel::MakePtr<RenderTargetContext>(target.get()));
        Resize(window.GetRect().Size());
    }

    void Resize(CSize size) {
        if (target->GetBitmap() && target->GetBitmap()->Size() == size)
            return;
        window.Resize(size);
        target->Create(size, BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        screen.Create(window.GetRect());
        Invalidate(page.ToPage(window.GetRect()));
    }

    void Expose(const CRect& pixels) { exposed.UnionRect(exposed, pixels); }

    void MoveLens(CPoint pixel) {
        Invalidate(page.GetLensBox());
        page.lens = page.ToPage(pixel);
        Invalidate(page.GetLensBox());
    }

    // Only the strip that comes into sight is drawn.
    void Scroll(int dx, int dy) {
        screen.Scroll(-dx, -dy);
        page.scroll.Offset(dx, dy);
        CRect strip = window.GetRect();
        if (dx != 0)
            (dx > 0 ? strip.left : strip.right) = dx > 0 ? strip.right - dx : -dx;
        else
            (dy > 0 ? strip.top : strip.bottom) = dy > 0 ? strip.bottom - dy : -dy;
        Invalidate(page.ToPage(strip));
        Expose(window.GetRect());
    }

    void Update() {
        target->SetViewTransform(page.GetView());
        screen.Draw(&page, true, false, true);
        if (target->GetBitmap())
            window.Show(*target->GetBitmap(), std::exchange(exposed, {}));
    }

    // What the window shows, in the resolution and colours that the user chooses
    void Save() {
        constexpr int screenDpi = 96;
        const CSize   shown     = window.GetRect().Size();
        Filter&       png       = *filters.ExportFilterFromGuid(FormatId::Png);
        tagExportInfo options   = png.GetExportInfo();
        options.SetRes(screenDpi);
        options.SetSize(shown);
        if (!png.ShowSaveOptions(&options, nullptr))
            return;

        const double scale = double(options.resolution) / screenDpi;
        const auto   sheet = Kernel::MakePtr<BitmapRenderTarget>();
        sheet->Create(CSize(std::lround(shown.cx * scale), std::lround(shown.cy * scale)),
                      BitmapRenderPixelFormat::Rgba, BitmapRenderBlendFormat::Opaque);
        sheet->Clear(CRGBColour(0xFFFFFF));
        sheet->SetViewTransform(page.GetView() + T2DLtScale(scale));
        RenderTargetContext context(sheet.get());
        page.Draw(&context);
        if (sheet->GetBitmap())
            sheet->GetBitmap()->SetResolution(options.resolution, options.resolution);
        if (!sheet->GetBitmap() ||
            !filters.Save(sheet->GetBitmap().get(), u"page.png", FormatId::Png, &options))
            AfxMessageBox(u"The page could not be saved.");
    }

private:
    struct Filters : FilterManager {
        Filters() { SetInstance(this); }
    };

    void Invalidate(const CRect& area) {
        screen.AddInvalidAreaSmartMerge(area);
        Expose(page.GetView().ApplyToMaxRect(area));
    }

    Window&                          window;
    WindowPage                       page;
    Kernel::CPtr<BitmapRenderTarget> target = Kernel::MakePtr<BitmapRenderTarget>();
    ScreenDrawing                    screen;
    Filters                          filters;
    CRect                            exposed;
};

bool numLock = false;

// False: the user has ended it.
bool Handle(const xcb_generic_event_t& event, Window& window, Viewer& viewer) {
    const auto& input = reinterpret_cast<const xcb_key_press_event_t&>(event); // the mouse's are alike
    const int   step  = WindowPage::scrollStep;
    switch (event.response_type & 0x7F) {
    case XCB_EXPOSE: {
        const auto& area = reinterpret_cast<const xcb_expose_event_t&>(event);
        viewer.Expose(CRect(CPoint(area.x, area.y), CSize(area.width, area.height)));
        break;
    }
    case XCB_CONFIGURE_NOTIFY: {
        const auto& frame = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
        viewer.Resize(CSize(frame.width, frame.height));
        break;
    }
    case XCB_BUTTON_PRESS:
    case XCB_MOTION_NOTIFY:
        numLock = input.state & XCB_MOD_MASK_2;
        viewer.MoveLens(CPoint(input.event_x, input.event_y));
        break;
    case XCB_KEY_PRESS:
        numLock                = input.state & XCB_MOD_MASK_2;
        const xcb_keysym_t key = window.GetSymbol(input.detail);
        if (key == XK_Left || key == XK_Right)
            viewer.Scroll(key == XK_Left ? -step : step, 0);
        if (key == XK_Up || key == XK_Down)
            viewer.Scroll(0, key == XK_Up ? -step : step);
        if (key == XK_s)
            viewer.Save();
        return key != XK_Escape;
    }
    return true;
}

} // namespace

int main() {
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> server(xcb_connect(nullptr, nullptr),
                                                                              xcb_disconnect);
    const xcb_screen_t* const screen = xcb_connection_has_error(server.get())
                                           ? nullptr
                                           : xcb_setup_roots_iterator(xcb_get_setup(server.get())).data;
    if (!screen || screen->root_depth != Window::depth) {
        std::fputs("window: there is no X display with 24 bits a pixel\n", stderr);
        return 1;
    }
    Host().keyToggled = [](int key) { return key == VK_NUMLOCK && numLock; };

    Window window(server.get(), *screen, CSize(1280, 800));
    UseQtDialogs(window.GetId()); // and its dialogs stay above it
    Viewer viewer(window);
    Host().pump = [&] { // behind a dialog, which alone takes keys and clicks
        while (const auto event = Own(xcb_poll_for_event(server.get())))
            if (const int type = event->response_type & 0x7F;
                type == XCB_EXPOSE || type == XCB_CONFIGURE_NOTIFY)
                Handle(*event, window, viewer);
        viewer.Update();
        xcb_flush(server.get());
        return true;
    };
    for (;;) {
        xcb_flush(server.get());
        // All that waits is taken before anything is drawn.
        auto event = Own(xcb_wait_for_event(server.get()));
        if (!event)
            return 0;
        for (; event; event = Own(xcb_poll_for_event(server.get())))
            if (!Handle(*event, window, viewer))
                return 0;
        viewer.Update();
    }
}
