@echo off
setlocal
if not defined VELMORA_NODE set "VELMORA_NODE=node"
"%VELMORA_NODE%" "%~dp0velmora.mjs" %*
exit /b %errorlevel%
