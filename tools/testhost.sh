#!/usr/bin/env bash
# A disposable Debian host with systemd as PID 1, for tests that install services. It has its own
# namespaces, a loopback-only network and a root file system in memory.
set -euo pipefail

usage() {
    cat >&2 <<'TEXT'
Usage: testhost.sh up DIR          boot a host and print the process id of its systemd
       testhost.sh run DIR CMD...  run a command inside, as root
       testhost.sh down DIR        kill and remove the host

DIR holds the state of one host. The first "up" builds an image in ~/.cache/quorvane, which takes a
few minutes. "up" exits with 77 when this user or this machine cannot run a host. The host has this
machine's Debian release, or the one that QV_TESTHOST_RELEASE names, such as trixie.
TEXT
    exit 2
}

script=$(realpath "$0")
export PATH=$PATH:/usr/sbin

skip() {
    echo "$*" >&2
    exit 77
}

# systemd-nspawn is taken from the image: installing it here would upgrade this machine's systemd.
# The sanitizers' libraries are for the executables under test, busybox is their update server, and
# sqlite3 is for the guide's backup commands.
image_packages() {
    printf '%s\n' busybox dbus libasan8 libubsan1 procps sqlite3 systemd{,-container,-sysv} |
        LC_ALL=C sort - "${script%/*}/../packaging/runtime-packages.txt" | paste -sd ,
}

# configure_image ROOT: masks the units that need hardware or would change the shared kernel.
configure_image() {
    local unit
    for unit in systemd-{sysctl,modules-load,binfmt,udevd,timesyncd,timedated,pstore}.service \
        systemd-{random-seed,logind}.service modprobe@.service kmod-static-nodes.service \
        proc-sys-fs-binfmt_misc.{mount,automount} sys-kernel-{config,debug,tracing}.mount \
        sys-fs-fuse-connections.mount dev-hugepages.mount systemd-journald-audit.socket \
        console-getty.service getty.target timers.target e2scrub_reap.service; do
        ln -sf /dev/null "$1/etc/systemd/system/$unit"
    done
    printf '127.0.0.1 localhost testhost\n::1 localhost\n' >"$1/etc/hosts"
    echo testhost >"$1/etc/hostname"
    : >"$1/etc/resolv.conf"
    rm -f "$1"/var/cache/apt/archives/*.deb
}

# Sets `image`, and builds it unless it is cached. Its name depends on its packages.
find_image() {
    local cache=${XDG_CACHE_HOME:-$HOME/.cache}/quorvane release mirror lock
    release=${QV_TESTHOST_RELEASE:-$(sed -n 's/^VERSION_CODENAME=//p' /etc/os-release)}
    image=$cache/testhost-$release-$(image_packages | sha256sum | cut -c 1-12)
    mkdir -p "$cache"
    exec {lock}<"$cache"
    flock "$lock"
    if [ ! -d "$image" ]; then
        command -v mmdebstrap >/dev/null || skip "the test host needs mmdebstrap"
        # shellcheck disable=SC2016 # a field name of apt
        mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Label: Debian' 'Identifier: Packages' |
            sed -n 1p)
        rm -rf "$image.new"
        unshare --mount --pid --fork --uts --ipc --mount-proc mmdebstrap --variant=minbase \
            --include="$(image_packages)" "$release" "$image.new" ${mirror:+"$mirror"} >&2
        configure_image "$image.new"
        mv "$image.new" "$image"
    fi
    exec {lock}<&-
}

systemd_pid() {
    head -n 1 "$(<"$state/cgroup")/payload/init.scope/cgroup.procs"
}

run() {
    env -i PATH=/usr/local/sbin:/usr/sbin:/usr/bin LC_ALL=C \
        nsenter -t "$(systemd_pid)" -m -u -i -n -p -C -r -w "$@"
}

up() {
    local tree cgroup deadline
    [ "$(id -u)" -eq 0 ] || skip "the test host needs root"
    unshare --mount --net --pid --fork true || skip "the test host needs the right to create namespaces"
    tree=$(findmnt -n -t cgroup2 -o TARGET | sed -n 1p) || true
    [[ -n $tree && -w $tree ]] || skip "the test host needs a writable cgroup2 tree"
    find_image
    mkdir -p "$state/mnt"
    cgroup=$(mktemp -d "$tree$(sed -n 's/^0:://p' /proc/self/cgroup)/qvtest.XXXXXX")
    echo "$cgroup" >"$state/cgroup"
    (
        echo "$BASHPID" >"$cgroup/cgroup.procs"
        # The time limit ends a host whose test was killed.
        exec env -i PATH=/usr/sbin:/usr/bin timeout -s KILL 900 \
            unshare --mount --cgroup --net --uts --ipc --pid --fork --kill-child --mount-proc \
            "$script" boot "$state" "$image"
    ) </dev/null >"$state/console.log" 2>&1 &

    deadline=$((SECONDS + 120))
    until [[ $({ run systemctl is-system-running; } 2>/dev/null) =~ ^(running|degraded)$ ]]; do
        if [ $SECONDS -gt $deadline ] || ! kill -0 $! 2>/dev/null; then
            cat "$state/console.log" >&2
            down
            exit 1
        fi
        sleep 0.1
    done
    systemd_pid
}

# boot IMAGE: runs in the new namespaces, so none of these mounts is visible outside.
boot() {
    local libraries
    libraries=$(echo "$1"/usr/lib/*-linux-gnu)
    mount -n -t tmpfs none /run
    mount -n -t tmpfs none /sys/fs/cgroup # a cgroup2 tree cannot be mounted on itself
    mount -n -t cgroup2 none /sys/fs/cgroup
    mount -n -t tmpfs none "$state/mnt"
    cd "$state/mnt"
    mkdir upper work root
    mount -n -t overlay overlay -o "lowerdir=$1,upperdir=upper,workdir=work" root
    exec "$libraries"/ld-linux-*.so.2 \
        --library-path "$libraries:$libraries/systemd" "$1/usr/bin/systemd-nspawn" \
        --boot --quiet --directory=root --machine=testhost \
        --register=no --keep-unit --private-network --settings=no --link-journal=no \
        --resolv-conf=off --timezone=off --console=read-only
}

down() {
    local cgroup
    cgroup=$(<"$state/cgroup")
    [[ $cgroup == */qvtest.* ]]
    echo 1 >"$cgroup/cgroup.kill"
    until grep -q 'populated 0' "$cgroup/cgroup.events"; do sleep 0.05; done
    find "$cgroup" -depth -type d -exec rmdir {} +
    rm "$state/cgroup" "$state/console.log"
    rmdir "$state/mnt"
}

[[ $# -ge 2 && $1 =~ ^(up|run|down|boot)$ ]] || usage
state=$(realpath -m "$2")
"$1" "${@:3}"
