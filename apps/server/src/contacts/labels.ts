import { isInCurrentSeason, isLive } from '@common/members';
import type { Rights } from '@common/rights';
import type { ContactLabel, ContactsMethods } from '@common/wire/contacts';
import { labelWriters } from '@common/writers';
import { chatsOf } from '../chats/state';
import { createCalendarUrl } from '../events/calendar-file';
import {
  deleteFutureEventsOnlyForTeam,
  removeFromFutureEvents,
  removeTeamFromFutureEvents,
} from '../events/leaving-team';
import { allow, type HandlerRequest, type Handlers, refuseUnless, type Session } from '../handlers';
import { isMissingId } from '../record-access';
import type { Team, World } from '../world';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { canManageTeamMembers, label as openLabel } from './record-access';
import { labelsOf, makeDevicesReloadLabels } from './records';
import { createLabel, directoryOf } from './state';

export const labelHandlers: Handlers<ContactsMethods> = {
  getContactLabels: allow('waiting', (_, { world, club, pass }) => {
    const publishedTeams = pass?.drawnPage?.teams;
    // A page of the website only shows the texts and pictures of a team that were published, and no drafts.
    const withPublishedSite = (label: ContactLabel) => {
      const isOnPublishedPage = publishedTeams?.has(label.contactLabelId);
      return isOnPublishedPage ? { ...label, sitesData: publishedTeams?.get(label.contactLabelId) } : label;
    };
    return { contactLabels: labelsOf(world, club).map(withPublishedSite) };
  }),

  saveUpdateContactLabel: (request, session) => {
    const { contactLabelId, parentContactLabelId } = request;
    const existing = isMissingId(contactLabelId) ? undefined : openLabel(session, contactLabelId, 'see');
    refuseUnless(!existing || isLive(existing), 'This team or group has been deleted');
    const parent = isMissingId(parentContactLabelId)
      ? undefined
      : openLabel(session, parentContactLabelId, 'see');
    const changes = allowedLabelChanges(session, request, existing, parent);
    const name = changes.name ?? existing?.name ?? '';
    refuseUnless(name.trim(), 'A team or group needs a name');
    if (!existing) return { contactLabel: addLabel(session, { ...changes, name }, parent) };

    const isParentInside = !!parent && isInside(session, parent.contactLabelId, existing.contactLabelId);
    refuseUnless(!isParentInside, 'A group can’t be inside itself');
    return changeLabel(session, existing, { ...changes, name }, parent);
  },

  reorderContactLabel: ({ contactLabelId, parentContactLabelId, orderIndex }, session) => {
    const label = openLabel(session, contactLabelId, 'setUp');
    const parent = isMissingId(parentContactLabelId)
      ? undefined
      : openLabel(session, parentContactLabelId, 'see');
    const parentId = parent?.contactLabelId ?? 0;
    // Another administrator may just have moved the chosen parent group into this group.
    refuseUnless(!isInside(session, parentId, label.contactLabelId), 'A group can’t be inside itself');
    const movedLabel = {
      ...label,
      parentContactLabelId: parentId,
      orderIndex,
      parentSectionContactLabelId: sectionIdForChildrenOf(parent),
    };
    return {
      contactLabels: [...insertAtPosition(session, movedLabel), ...updateSectionsBelow(session, movedLabel)],
    };
  },

  deleteContactLabel: ({ contactLabelId: requestedId }, session) => {
    const { world, club } = session;
    const label = openLabel(session, requestedId, 'setUp');
    const { contactLabelId } = label;
    const childLabels = labelsOf(world, club).filter(
      (otherLabel) => isLive(otherLabel) && otherLabel.parentContactLabelId === contactLabelId,
    );
    const hasGroupsBelow = childLabels.length > 0;
    if (hasGroupsBelow) return { childLabels };

    deleteFutureEventsOnlyForTeam(world, club, contactLabelId);
    deleteTeamWithRoles(world, club, contactLabelId);
    removeTeamFromFutureEvents(world, club, contactLabelId);
    chatsOf(world).detachFromTeam(contactLabelId);
    // Mark the team as deleted last, because the steps above still need its members.
    storeLabel(session, { ...label, deletedDate: Date.now() });
    return { deletedContactLabelIds: [contactLabelId] };
  },

  showMembershipSeason: ({ contactLabelId }, session) => ({
    contactLabel: openLabel(session, contactLabelId, 'setUp'),
  }),

  getTeamCalendar: ({ contactLabelId }, session) => {
    const label = openLabel(session, contactLabelId, 'follow');
    const url = createCalendarUrl(session, label.contactLabelId);
    refuseUnless(url, 'Team has no ics file');
    return { url };
  },
};

/**
 * Returns the requested changes of a team or group, if the signed-in person may make them. Changes that others have
 * made in the meantime are kept.
 */
function allowedLabelChanges(
  session: Session,
  request: HandlerRequest<'saveUpdateContactLabel'>,
  existing: ContactLabel | undefined,
  parent: ContactLabel | undefined,
): Partial<ContactLabel> {
  const { rights } = session;
  // To create a group, people need the same rights as for changing the group above it.
  const managedLabel = existing ?? parent;
  const isManager = canManageTeamMembers(session, managedLabel?.contactLabelId ?? 0) || rights.canSetUpClub;
  const canWrite = (requiredRight: 'manager' | keyof Rights) => {
    const isForManagers = requiredRight === 'manager' || !existing;
    return isForManagers ? isManager : rights[requiredRight];
  };
  const changes = allowedChanges(
    request as Partial<ContactLabel>,
    labelWriters,
    canWrite,
    'Only managers of this group can do this',
  );
  return mergeIntoLatest<ContactLabel>(
    existing ?? {},
    changes,
    request.before as Partial<ContactLabel> | undefined,
  );
}

function addLabel(
  session: Session,
  fields: Partial<ContactLabel> & Pick<ContactLabel, 'name'>,
  parent: ContactLabel | undefined,
): ContactLabel {
  const { world, club, clubRecord } = session;
  const { name } = fields;
  const kind = kindOf(fields);
  const isFirstTeam = kind === 'team' && !world.teamsOf(club).some((team) => team.kind === 'team');
  const { teamId } = world.addTeam({ club, name, kind, parentId: parent?.contactLabelId ?? 0 });
  const defaultLabel = createLabel(teamId, clubRecord.addressBookId, name, teamId);
  const emailName = fields.emailUserName || defaultLabel.emailUserName || '';
  const label: ContactLabel = {
    ...defaultLabel,
    createdDateTimestamp: Date.now(),
    ...fields,
    emailUserName: findFreeName(emailName, emailNamesOfOthers(session, teamId)),
  };
  if (isFirstTeam && !world.isDemo(club)) {
    // Payments are shown by section, and a new club has no section yet. So its first team is also a section.
    label.displayAddressBook = true;
  }
  if (fields.parentContactLabelId !== undefined) {
    label.parentSectionContactLabelId = sectionIdForChildrenOf(parent);
  }
  return storeLabel(session, label);
}

function kindOf({ displayTeam, displayAddressBook }: Partial<ContactLabel>): Team['kind'] {
  if (displayTeam) return 'team';
  return displayAddressBook ? 'section' : 'group';
}

/**
 * Stores a changed team or group. Returns all teams and groups whose position or section has changed, including this
 * one.
 */
function changeLabel(
  session: Session,
  existing: ContactLabel,
  changes: Partial<ContactLabel>,
  parent: ContactLabel | undefined,
) {
  const { emailUserName, parentContactLabelId, orderIndex } = changes;
  const hasNewEmailName = !!emailUserName && emailUserName !== existing.emailUserName;
  const isTaken = hasNewEmailName && emailNamesOfOthers(session, existing.contactLabelId).has(emailUserName);
  refuseUnless(!isTaken, 'Another team has this email address');

  const changedLabel = { ...existing, ...changes };
  const hasParent = parentContactLabelId !== undefined;
  if (hasParent) {
    changedLabel.parentSectionContactLabelId = sectionIdForChildrenOf(parent);
  }
  const contactLabel = storeLabel(session, changedLabel);
  const isMoved = hasParent && orderIndex !== undefined;
  const movedLabels = isMoved ? insertAtPosition(session, contactLabel) : [];
  const contactLabels = [...movedLabels, ...updateSectionsBelow(session, contactLabel)];
  return contactLabels.length ? { contactLabel, contactLabels } : { contactLabel };
}

/** The part before the @ in the email addresses of the club’s other teams and groups. */
function emailNamesOfOthers({ world, club }: Session, contactLabelId: number): ReadonlySet<string> {
  const otherLabels = labelsOf(world, club).filter(
    (label) => isLive(label) && isInCurrentSeason(label) && label.contactLabelId !== contactLabelId,
  );
  return new Set(otherLabels.flatMap(({ emailUserName }) => emailUserName ?? []));
}

/**
 * Returns an email name that no other team has, such as "under12otters2". The simple name may be taken, because a team
 * keeps its email name when it is renamed.
 */
function findFreeName(name: string, takenNames: ReadonlySet<string>): string {
  let freeName = name;
  for (let number = 2; takenNames.has(freeName); number++) {
    freeName = `${name}${number}`;
  }
  return freeName;
}

function deleteTeamWithRoles(world: World, club: string, teamId: number): void {
  world.teams.delete(teamId);
  const formerMembers = world
    .members(club)
    .filter(({ roles }) => roles.some((role) => role.teamId === teamId));
  for (const member of formerMembers) {
    member.roles = member.roles.filter((role) => role.teamId !== teamId);
    member.edited = Date.now();
  }
  removeFromFutureEvents(world, club, formerMembers, teamId);
}

/**
 * The id of the section to which the teams directly below a group belong. This is the group itself if it is a section.
 */
function sectionIdForChildrenOf(parent?: ContactLabel): number {
  const isSection = !!parent?.displayAddressBook;
  return isSection ? parent.contactLabelId : (parent?.parentSectionContactLabelId ?? 0);
}

/** Stores the right section for all teams below a group, after the group has moved or changed. */
function updateSectionsBelow(session: Session, parent: ContactLabel): ContactLabel[] {
  const parentSectionContactLabelId = sectionIdForChildrenOf(parent);
  const outdatedLabels = labelsOf(session.world, session.club).filter(
    (label) =>
      isLive(label) &&
      label.parentContactLabelId === parent.contactLabelId &&
      label.parentSectionContactLabelId !== parentSectionContactLabelId,
  );
  return outdatedLabels.flatMap((label) => {
    const updatedLabel = storeLabel(session, { ...label, parentSectionContactLabelId });
    return [updatedLabel, ...updateSectionsBelow(session, updatedLabel)];
  });
}

/** Moves a team or group to its new position in the list. The groups behind it move down. */
function insertAtPosition(session: Session, movedLabel: ContactLabel): ContactLabel[] {
  const { contactLabelId, parentContactLabelId, orderIndex } = movedLabel;
  const siblings = labelsOf(session.world, session.club).filter((label) => {
    const isSibling =
      label.contactLabelId !== contactLabelId && label.parentContactLabelId === parentContactLabelId;
    return isSibling && isLive(label) && !label.archiveSeasonId;
  });
  siblings.sort((one, other) => one.orderIndex - other.orderIndex);
  siblings.splice(orderIndex, 0, movedLabel);
  return siblings.map((label, index) => storeLabel(session, { ...label, orderIndex: index }));
}

/** Stores a new or changed team or group, and makes other devices load it. */
export function storeLabel({ world, club, clubRecord }: Session, label: ContactLabel): ContactLabel {
  const { contactLabelId: teamId, name, parentContactLabelId: parentId, orderIndex } = label;
  const { labels } = directoryOf(world);
  const previousName = labels.get(teamId)?.name ?? name;
  labels.set(teamId, label);
  const team = world.teams.get(teamId);
  if (team) {
    Object.assign(team, { name, parentId, orderIndex });
  }
  if (name !== previousName) {
    for (const onTeamRenamed of world.teamRenamedListeners) {
      onTeamRenamed(club, { teamId, previousName, name });
    }
  }
  makeDevicesReloadLabels(clubRecord);
  return label;
}

/** Whether a team or group is the same as the container, or somewhere below it. */
function isInside({ world }: Session, contactLabelId: number, containerId: number): boolean {
  const visitedIds = new Set<number>();
  let id = contactLabelId;
  while (id > 0 && !visitedIds.has(id)) {
    if (id === containerId) return true;

    visitedIds.add(id);
    id = world.teams.get(id)?.parentId ?? 0;
  }
  return false;
}
