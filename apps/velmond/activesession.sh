#!/usr/bin/env bash
# Tells where the user is: ends with 0 when he sits at the desk, with 1 when he has logged out, with 2 when he has only other
# sessions, such as one from afar, or that of a desktop behind which somebody else works, and with 3 when nobody knows.
user=${ZOR_USERNAME:-${SUDO_USER:-$(id -un)}}  # the service hands on whom it serves
sessions=$(loginctl list-sessions --no-legend) || exit 3  # who gets no answer hasn't heard of a logout
result=1
while read -r session _; do
  [ "$session" ] || continue
  if ! facts=$(loginctl show-session -p Id -p Name -p User -p State -p Type -p Remote -p Seat -p Class "$session"); then
    left=$(loginctl list-sessions --no-legend) && ! grep -qw "^ *$session" <<<"$left" || exit 3  # it may have ended meanwhile
    continue
  fi
  grep -qxF "Name=$user" <<<"$facts" || continue
  ! grep -q '^Class=manager' <<<"$facts" || continue  # his own services, which may outlive his logout
  case $(sed -n 's/^State=//p' <<<"$facts") in
    active) ! grep -q '^Seat=.' <<<"$facts" || exit 0; result=2 ;;
    online | opening) result=2 ;;
  esac
done <<<"$sessions"
exit $result
