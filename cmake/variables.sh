#!/bin/sh
# variables.sh NM LIST: writes the exported variables of the objects in LIST.objects as a list for the linker.
# What the compiler makes for a class (_ZT...), its virtual table above all, is none.
set -eu
symbols=$("$1" -gP --defined-only "@$2.objects")
echo "$symbols" | awk '
    BEGIN { print "{" }
    $2 ~ /^[BCDGRSVu]$/ && $1 !~ /_ZT/ && !seen[$1]++ { print $1 ";" }
    END { print "};" }' > "$2"
