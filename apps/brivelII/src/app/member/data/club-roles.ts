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

type Rights = NonNullable<ClubAccesses['access']>;

/**
 * Returns the member's rights in the form that the rest of the app reads. They never contain rights from an earlier
 * role.
 */
export function clubAccessesFor(choice: RoleChoice): ClubAccesses {
  const { specialRole, fixtureRole } = choice;
  const role = specialRoles.find(({ ref }) => ref === specialRole);
  const access: Rights = { ...role?.access };
  if (fixtureRole) {
    setFixtureRole(access, fixtureRole);
    if (choice.manages) {
      access.noTeamAdmin = false;
    }
  }
  access.socialMedia = choice.socialMedia;

  const accesses: ClubAccesses = { access };
  const title = choice.title.trim();
  if (title) {
    accesses.title = title;
  }
  if (specialRole) {
    // A full administrator has an empty `roleRef`.
    accesses.roleRef = specialRole === 'brivelAdmin' ? '' : specialRole;
  }
  return accesses;
}

/** A member either manages all fixtures or only reads them. So this replaces the right that comes with the role. */
function setFixtureRole(access: Rights, fixtureRole: FixtureRole): void {
  const canManageFixtures = fixtureRole === 'clubFixtures';
  const newRight = canManageFixtures ? 'clubFixtures' : 'clubFixturesReadOnly';
  const replacedRight = canManageFixtures ? 'clubFixturesReadOnly' : 'clubFixtures';
  if (access[replacedRight]) {
    access[replacedRight] = false;
  }
  access[newRight] = true;
}

/** The member's current role and rights, which the form shows at first. */
export function roleChoiceOf(
  clubAccesses: ClubAccesses,
  { isAdministrator }: { isAdministrator: boolean },
): Omit<RoleChoice, 'manages'> {
  const { access = {}, roleRef, title = '' } = clubAccesses;
  // The founder of a club also has the role of treasurer, but is a full administrator.
  const isFullAdministrator = isAdministrator && !access.noClubAdmin;
  return {
    title,
    specialRole: isFullAdministrator ? 'brivelAdmin' : roleRef || undefined,
    fixtureRole: fixtureRoleOf(clubAccesses),
    socialMedia: !!access.socialMedia,
  };
}

/**
 * Returns whether the member can edit or only read the club's fixtures. Some roles include the right to read them. It
 * is only returned if the member was given it in addition to the role.
 */
function fixtureRoleOf({ access = {}, roleRef }: ClubAccesses): FixtureRole | undefined {
  // `noTeamAdmin` is false if a manager was given this right separately.
  const wasGivenSeparately = !includesReadingFixtures(roleRef) || access.noTeamAdmin === false;
  if (access.clubFixturesReadOnly && wasGivenSeparately) return 'readOnlyFixtures';
  return access.clubFixtures ? 'clubFixtures' : undefined;
}

function includesReadingFixtures(roleRef: ClubAccesses['roleRef']): boolean {
  const role = specialRoles.find(({ ref }) => ref === roleRef);
  return !!role?.access?.clubFixturesReadOnly;
}

/** The title and rights that a member keeps when their role ends, because they were given separately. */
export function choiceWithoutRole(accesses: ClubAccesses): RoleChoice {
  const { title, fixtureRole, socialMedia } = roleChoiceOf(accesses, { isAdministrator: false });
  const hasSpecialRole = specialRoles.some(({ ref }) => ref === accesses.roleRef);
  const endsWithRole = fixtureRole === 'readOnlyFixtures' && includesReadingFixtures(accesses.roleRef);
  return {
    title: hasSpecialRole ? '' : title,
    fixtureRole: endsWithRole ? undefined : fixtureRole,
    socialMedia,
    manages: true,
  };
}

function allow(...rights: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(rights.map((right) => [right, true]));
}

function deny(...rights: ClubAccess[]): ClubAccesses['access'] {
  return Object.fromEntries(rights.map((right) => [right, false]));
}

/** The keys of a member's badges, which show their role and rights. */
export function roleBadgesOf({ voucherAdministrator: isAdministrator, address }: Contact): string[] {
  const { access = {}, roleRef } = address.clubAccesses ?? {};
  const isFullAdministrator = isAdministrator && !access.noClubAdmin;
  const rights = {
    admin: isFullAdministrator || (isAdministrator && !roleRef),
    noPayments: isAdministrator && access.noPayments,
    readOnlyFixtures: access.clubFixturesReadOnly,
    clubFixtures: access.clubFixtures,
    webmaster: address.isWebmaster,
    socialMedia: access.socialMedia,
  };
  const badges = Object.entries(rights)
    .filter(([, hasRight]) => hasRight)
    .map(([right]) => `badges.${right}`);
  const showsRole = roleRef && !isFullAdministrator;
  return showsRole ? [`refs.${roleRef}.title`, ...badges] : badges;
}
