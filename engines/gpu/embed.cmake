# cmake -DOUT=file -DFILES=a,b -P embed.cmake   writes {"name", "text"} for each file, as rows of a C++ table
string(REPLACE "," ";" FILES ${FILES})
file(WRITE ${OUT} "")
foreach(path ${FILES})
    get_filename_component(name ${path} NAME)
    string(REPLACE "." "_" name ${name})
    file(READ ${path} text)
    file(APPEND ${OUT} "{\"${name}\", R\"embedded(${text})embedded\"},\n")
endforeach()
