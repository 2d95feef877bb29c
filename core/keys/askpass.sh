#!/bin/sh
# Answers the PIN prompt of OpenSSH's programs. They would try a wrong PIN three times, and the device locks itself after
# a few wrong attempts. So a second prompt ends the program, and so does the first one if there is no PIN.
case "$1" in
"Enter PIN"*)
  if mkdir "$VELMARCH_KEY_FOLDER/asked" && [ -n "$VELMARCH_KEY_PIN" ]; then
    printf '%s\n' "$VELMARCH_KEY_PIN"
  else
    kill "$PPID"
  fi
  ;;
esac
