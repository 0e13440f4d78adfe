# Two rooms of one storey that include each other
set(TOVIX_STOREYS "src/hen src/egg")
set(TOVIX_ROOMS src/hen src/egg)
