import type { ClubAccess, ClubAccesses, Contact } from '@common/wire/contacts';

export type SpecialRole = 'brivelAdmin' | 'safeGuarding' | 'covidOfficer' | 'treasurer' | 'commsOfficer';
export type FixtureRole = 'clubFixtures' | 'readOnlyFixtures';

/** The rights that belong to each special role. */
export const specialRoles: { ref: SpecialRole; makesAdmin: boolean; access: ClubAccesses['access'] }[] = [
  {
    ref: 'brivelAdmin',
    makesAdmin: true,
    access: {
      isAdmin: true,
      ...deny('noPayments', 'isTreasurer', 'noClubAdmin', 'noTeamAdmin', 'kestroOnly'),
    },
  },
  {
    ref: 'safeGuarding',
    makesAdmin: true,
    access: allow('isAdmin', 'noPayments', 'noClubAdmin', 'noTeamAdmin'),
  },
  {
    ref: 'covidOfficer',
    makesAdmin: false,
    access: { isAdmin: false, ...allow('noPayments', 'noClubAdmin', 'noTeamAdmin', 'kestroOnly') },
  },
  {
    ref: 'treasurer',
    makesAdmin: true,
    access: {
      ...deny('isAdmin', 'noPayments', 'kestroOnly'),
      ...allow('isTreasurer', 'noClubAdmin', 'noTeamAdmin'),
    },
  },
  {
    ref: 'commsOfficer',
    makesAdmin: true,
    access: {
      ...deny('isAdmin', 'isTreasurer', 'kestroOnly'),
      ...allow('noPayments', 'noClubAdmin', 'noTeamAdmin', 'clubFixturesReadOnly', 'noUserDetails'),
    },
  },
];
export const fixtureRoles: FixtureRole[] = ['clubFixtures', 'readOnlyFixtures'];

/** What an administrator has chosen for a member. */
export interface RoleChoice {
  title: string;
  specialRole?: SpecialRole;
  fixtureRole?: FixtureRole;
  socialMedia: boolean;
  /** Whether the member manages a team. They then keep the tools for it, whatever their role. */
  manages: boolean;
}

/**
 * Returns the member's rights in the form that the rest of the app reads. They never contain rights from an earlier
 * role.
 */
export function clubAccessesFor({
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
    // A full administrator has an empty `roleRef`.
    ...(specialRole && { roleRef: specialRole === 'brivelAdmin' ? '' : specialRole }),
    access: { ...access, socialMedia },
  };
}

/** The member's current role and rights, which the form shows at first. */
export function roleChoiceOf(
  { access = {}, roleRef, title = '' }: ClubAccesses,
  isAdministrator: boolean,
): Omit<RoleChoice, 'manages'> {
  const post = specialRoles.find(({ ref }) => ref === roleRef);
  // Some roles include the right to read all fixtures. `noTeamAdmin` is false if a manager was given this right
  // separately.
  const isOfPost = !!post?.access?.clubFixturesReadOnly && access.noTeamAdmin !== false;
  const readsFixtures = access.clubFixturesReadOnly && !isOfPost;
  const managingRole = access.clubFixtures ? 'clubFixtures' : undefined;
  return {
    title,
    // The founder of a club also has the role of treasurer, but is a full administrator.
    specialRole: isAdministrator && !access.noClubAdmin ? 'brivelAdmin' : roleRef || undefined,
    fixtureRole: readsFixtures ? 'readOnlyFixtures' : managingRole,
    socialMedia: !!access.socialMedia,
  };
}

/** The title and rights that a member keeps when their role ends, because they were given separately. */
export function choiceWithoutRole(accesses: ClubAccesses): RoleChoice {
  const { title, fixtureRole, socialMedia } = roleChoiceOf(accesses, false);
  const post = specialRoles.find(({ ref }) => ref === accesses.roleRef);
  const isOfPost = fixtureRole === 'readOnlyFixtures' && !!post?.access?.clubFixturesReadOnly;
  return {
    title: post ? '' : title,
    fixtureRole: isOfPost ? undefined : fixtureRole,
    socialMedia,
    manages: true,
  };
}

function allow(...names: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(names.map((name) => [name, true]));
}

function deny(...names: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(names.map((name) => [name, false]));
}

/** The keys of a member's badges, which show their role and rights. */
export function roleBadgesOf({ voucherAdministrator, address }: Contact): string[] {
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
