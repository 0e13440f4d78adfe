// Xlib defines as macros some names that our enumerations use. Here they become constants, which serve both.
// Every installed header begins with this one. Include it once more where Xlib comes after ours, to write
// names such as RcError::None; so it has no guard.
#ifdef X_PROTOCOL

#ifdef None
#undef None
inline constexpr long None = 0;
#endif

#ifdef Success
#undef Success
#undef Always
#undef FillSolid
#undef FillTiled
#undef Opposite
inline constexpr int Success = 0, Always = 2, FillSolid = 0, FillTiled = 1, Opposite = 4;
#endif

#endif
