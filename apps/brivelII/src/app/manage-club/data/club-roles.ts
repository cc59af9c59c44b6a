import type { ClubAccess, ClubAccesses, Contact } from '@common/wire/contacts';

export type SpecialRole = 'brivelAdmin' | 'safeGuarding' | 'covidOfficer' | 'treasurer' | 'commsOfficer';
export type FixtureRole = 'clubFixtures' | 'readOnlyFixtures';

/** What a post in the club lets its holder do. */
export const specialRoles: { ref: SpecialRole; makesAdmin: boolean; access: ClubAccesses['access'] }[] = [
  {
    ref: 'brivelAdmin',
    makesAdmin: true,
    access: {
      isAdmin: true,
      ...off('noPayments', 'isTreasurer', 'noClubAdmin', 'noTeamAdmin', 'kestroOnly'),
    },
  },
  {
    ref: 'safeGuarding',
    makesAdmin: true,
    access: on('isAdmin', 'noPayments', 'noClubAdmin', 'noTeamAdmin'),
  },
  {
    ref: 'covidOfficer',
    makesAdmin: false,
    access: { isAdmin: false, ...on('noPayments', 'noClubAdmin', 'noTeamAdmin', 'kestroOnly') },
  },
  {
    ref: 'treasurer',
    makesAdmin: true,
    access: {
      ...off('isAdmin', 'noPayments', 'kestroOnly'),
      ...on('isTreasurer', 'noClubAdmin', 'noTeamAdmin'),
    },
  },
  {
    ref: 'commsOfficer',
    makesAdmin: true,
    access: {
      ...off('isAdmin', 'isTreasurer', 'kestroOnly'),
      ...on('noPayments', 'noClubAdmin', 'noTeamAdmin', 'clubFixturesReadOnly', 'noUserDetails'),
    },
  },
];
export const fixtureRoles: FixtureRole[] = ['clubFixtures', 'readOnlyFixtures'];

/** What an administrator chose for a member. */
export interface RoleChoice {
  title: string;
  specialRole?: SpecialRole;
  fixtureRole?: FixtureRole;
  socialMedia: boolean;
  /** Who manages a team keeps the tools for it, whatever the post. */
  manages: boolean;
}

/** The record that says it to the rest of the app. It is made anew each time, so nothing old stays in it. */
export function accessesOf({
  title,
  specialRole,
  fixtureRole,
  socialMedia,
  manages,
}: RoleChoice): ClubAccesses {
  const role = specialRoles.find(({ ref }) => ref === specialRole);
  const access: ClubAccesses['access'] = { ...role?.access };
  if (fixtureRole) {
    const [given, other] =
      fixtureRole === 'clubFixtures'
        ? (['clubFixtures', 'clubFixturesReadOnly'] as const)
        : (['clubFixturesReadOnly', 'clubFixtures'] as const);
    if (access[other]) {
      access[other] = false;
    }
    access[given] = true;
    if (manages) {
      access.noTeamAdmin = false;
    }
  }
  return {
    ...(title.trim() && { title: title.trim() }),
    // The full administrator carries no name of a role.
    ...(specialRole && { roleRef: specialRole === 'brivelAdmin' ? '' : specialRole }),
    access: { ...access, socialMedia },
  };
}

/** What was chosen before, to begin with. */
export function choiceOf(
  { access = {}, roleRef, title = '' }: ClubAccesses,
  isAdministrator: boolean,
): Omit<RoleChoice, 'manages'> {
  const post = specialRoles.find(({ ref }) => ref === roleRef);
  // This right came with the post, and ends with it. Managers to whom it was given beside the post keep their teams' tools.
  const isOfPost = !!post?.access?.clubFixturesReadOnly && access.noTeamAdmin !== false;
  const readsFixtures = access.clubFixturesReadOnly && !isOfPost;
  return {
    title,
    // Who founded the club is called its treasurer, too, but may do everything.
    specialRole: isAdministrator && !access.noClubAdmin ? 'brivelAdmin' : roleRef || undefined,
    fixtureRole: readsFixtures ? 'readOnlyFixtures' : access.clubFixtures ? 'clubFixtures' : undefined,
    socialMedia: !!access.socialMedia,
  };
}

/** What somebody keeps whose post ends: what was given to them beside it. */
export function besidePost(accesses: ClubAccesses): RoleChoice {
  const { title, fixtureRole, socialMedia } = choiceOf(accesses, false);
  const post = specialRoles.find(({ ref }) => ref === accesses.roleRef);
  const isOfPost = fixtureRole === 'readOnlyFixtures' && !!post?.access?.clubFixturesReadOnly;
  return {
    title: post ? '' : title,
    fixtureRole: isOfPost ? undefined : fixtureRole,
    socialMedia,
    manages: true,
  };
}

function on(...names: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(names.map((name) => [name, true]));
}

function off(...names: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(names.map((name) => [name, false]));
}

/** What a member is in the club beside a title, as the keys of their badges. */
export function rolesOf({ voucherAdministrator, address }: Contact): string[] {
  const { access = {}, roleRef } = address.clubAccesses ?? {};
  const badge = (name: string, isShown: unknown) => (isShown ? [`badges.${name}`] : []);
  const isFull = voucherAdministrator && !access.noClubAdmin;
  return [
    ...(roleRef && !isFull ? [`refs.${roleRef}.title`] : []),
    ...badge('admin', isFull || (voucherAdministrator && !roleRef)),
    ...badge('noPayments', voucherAdministrator && access.noPayments),
    ...badge('readOnlyFixtures', access.clubFixturesReadOnly),
    ...badge('clubFixtures', access.clubFixtures),
    ...badge('webmaster', address.isWebmaster),
    ...badge('socialMedia', access.socialMedia),
  ];
}
