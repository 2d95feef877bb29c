#!/bin/sh
# Answers OpenSSH's programs when they ask something about a security key. They would try a wrong PIN three times, and
# the key locks itself after a few: so the second question ends the program, as does the first without a PIN.
case "$1" in
"Enter PIN"*)
  if mkdir "$VELMARCH_KEY_FOLDER/asked" && [ -n "$VELMARCH_KEY_PIN" ]; then
    printf '%s\n' "$VELMARCH_KEY_PIN"
  else
    kill "$PPID"
  fi
  ;;
esac
