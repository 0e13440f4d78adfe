#!/bin/sh
# translation.sh HOST PREFIX: a file of texts is found beside the installed library, and not in the working folder.
set -eu
beside=$(dirname "$(find "$2" -name 'libTovixGDI.so*' | head -n 1)")/TovixGDILoc.txt
work=$(mktemp -d)
trap 'rm -rf "$work" "$beside"' EXIT
cd "$work"

echo '3=Passer' > TovixGDILoc.txt
test "$("$1" text)" = Registration
cp TovixGDILoc.txt "$beside"
test "$("$1" text)" = Passer
