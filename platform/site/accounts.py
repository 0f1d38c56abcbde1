"""The site's accounts, from the lines of sysusers.d. Unless they are real, all have the only number there is, 0."""

import grp
import itertools
import os
import pathlib
import pwd

FIRST_NUMBER = 60100  # neither a system's nor a user's


def tables(lines, real):
    """The texts of "passwd" and "group": the machine's, with these accounts."""
    users, members = [], {}
    for kind, name, *rest in lines:
        if kind == 'u':
            users.append(name)
        members.setdefault(rest[0] if kind == 'm' else name, []).extend([name] if kind == 'm' else [])
    numbers = dict(zip(members, itertools.count(FIRST_NUMBER) if real else itertools.repeat(0)))

    def table(name, ours):
        others = [line for line in pathlib.Path('/etc', name).read_text().splitlines()
                  if line.split(':')[0] not in ours]
        return '\n'.join([*others, *ours.values()]) + '\n'
    return {
        'passwd': table('passwd', {name: f'{name}:x:{numbers[name]}:{numbers[name]}::/:/bin/sh' for name in users}),
        'group': table('group', {name: f'{name}:x:{number}:{",".join(members[name])}'
                                 for name, number in numbers.items()}),
    }


def user_id(name):
    return pwd.getpwnam(name).pw_uid


def group_id(name):
    return grp.getgrnam(name).gr_gid


def become(user, group=None, further=()):
    """For good, as systemd does it for a unit."""
    main = group_id(group) if group else pwd.getpwnam(user).pw_gid
    os.setgroups([*os.getgrouplist(user, main), *map(group_id, further)])
    os.setgid(main)
    os.setuid(user_id(user))
