#!/usr/bin/env bash
# Tells whether the user has an active login session: ends with 0 when there is one, else with 1.
user=${ZOR_USERNAME:-${SUDO_USER:-$(id -un)}}  # the service hands on whom it serves
while read -r session _; do
  case $session in
    '' | *SESSION* | *listed.*) continue ;;
  esac
  state=$(loginctl show-session -p Id -p Name -p User -p State -p Type -p Remote "$session")
  if grep -qx 'State=active' <<<"$state" && grep -qxF "Name=$user" <<<"$state"; then
    exit 0
  fi
done < <(loginctl list-sessions)
exit 1
