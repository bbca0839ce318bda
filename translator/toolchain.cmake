# Writes two files for the libraries that the translator makes while a game runs, and that the runtime then loads:
#   HASH_HEADER     a hash of everything that such a library depends on; others are never loaded
#   HEADER_SOURCE   the headers that it is compiled with, as text, so that the tool needs no source folder
set(hashes "${COMPILER}")
foreach(file ${SOURCES} ${HEADERS})
  file(SHA256 ${TOP}/${file} hash)
  string(APPEND hashes ${hash})
endforeach()
string(SHA256 hash "${hashes}")
string(SUBSTRING ${hash} 0 8 hash)
file(CONFIGURE OUTPUT ${HASH_HEADER} CONTENT "#define PSX_OVERLAY_CODEGEN_HASH 0x${hash}u\n")

set(text "// Written by the build.\n#include \"translator/library.h\"\n\nconst LibraryHeader LIBRARY_HEADERS[] = {\n")
foreach(file ${HEADERS})
  file(READ ${TOP}/${file} content)
  string(APPEND text "{\"${file}\", R\"~~~(${content})~~~\"},\n")
endforeach()
file(CONFIGURE OUTPUT ${HEADER_SOURCE} CONTENT "${text}{nullptr, nullptr}};\n" @ONLY)
