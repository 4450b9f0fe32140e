#!/usr/bin/env bash
# Tells whether the user has an active login session: ends with 0 when there is one, with 2 when he has only others, such as
# that of a desktop behind which somebody else works, and with 1 when he has logged out.
user=${ZOR_USERNAME:-${SUDO_USER:-$(id -un)}}  # the service hands on whom it serves
result=1
while read -r session _; do
  case $session in
    '' | *SESSION* | *listed.*) continue ;;
  esac
  state=$(loginctl show-session -p Id -p Name -p User -p State -p Type -p Remote "$session")
  grep -qxF "Name=$user" <<<"$state" || continue
  case $(sed -n 's/^State=//p' <<<"$state") in
    active) exit 0 ;;
    online | opening) result=2 ;;
  esac
done < <(loginctl list-sessions)
exit $result
