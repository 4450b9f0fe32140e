#!/usr/bin/env bash
# Tells whether the user's service shall watch the scanners: ends with 0 when he has an active login session, with 1 when he
# has logged out, and with 2 while they are somebody else's. That is so when he has only others, such as that of a desktop
# behind which somebody else works, and when he is logged in from afar while somebody sits at the desk.
user=${ZOR_USERNAME:-${SUDO_USER:-$(id -un)}}  # the service hands on whom it serves
sessions=$(loginctl list-sessions) || exit 0  # who gets no answer hasn't heard of a logout
result=1
afar=
taken=
while read -r session _; do
  case $session in
    '' | *SESSION* | *listed.*) continue ;;
  esac
  facts=$(loginctl show-session -p Id -p Name -p User -p State -p Type -p Remote -p Seat -p Class "$session")
  state=$(sed -n 's/^State=//p' <<<"$facts")
  seat=$(sed -n 's/^Seat=//p' <<<"$facts")
  if grep -qxF "Name=$user" <<<"$facts"; then
    case $state in
      active) [ -z "$seat" ] || exit 0; afar=1 ;;
      online | opening) result=2 ;;
    esac
  elif [ "$state" = active ] && [ -n "$seat" ] && grep -qx Class=user <<<"$facts"; then  # not the login screen
    taken=1
  fi
done <<<"$sessions"
[ -n "$afar" ] || exit $result
[ -n "$taken" ] || exit 0
exit 2
