@node "%~dp0..\..\packages\cli\tool\main.js" %*
