#pragma once

// Lets a unique_ptr hold the handle of a C library: std::unique_ptr<zip_t, Freeing<zip_discard>>
template <auto function>
struct Freeing {
    template <class Handle>
    void operator()(Handle* handle) const {
        function(handle);
    }
};
