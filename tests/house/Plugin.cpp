// A plugin that makes a renderer, and the host that borrows it until the plugin has gone
#include <TovixGDI/Devices.h>
#include <TovixGDI/RenderContexts.h>

#include <dlfcn.h>

using namespace TovixGDI;

#ifdef PLUGIN
struct Page : CRenderer {
    void Render(CRenderContext*) override {}
};

extern "C" CRenderer* Make() { return new Page; }
extern "C" void       End(CRenderer* page) { delete page; }
#else
int main(int, char** words) {
    const CBitmapRC context; // keeps the library loaded
    void* const     plugin = dlopen(words[1], RTLD_NOW);
    if (!plugin)
        return 1;
    CRenderer* const                page     = reinterpret_cast<CRenderer* (*)()>(dlsym(plugin, "Make"))();
    const Kernel::Living<CRenderer> borrowed = page;
    reinterpret_cast<void (*)(CRenderer*)>(dlsym(plugin, "End"))(page);
    dlclose(plugin);
    return dlopen(words[1], RTLD_NOW | RTLD_NOLOAD) || !borrowed.HasEnded();
}
#endif
