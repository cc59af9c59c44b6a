import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel, ContactsMethods } from '@common/wire/contacts';
import { labelWriters } from '@common/writers';
import { chatsOf } from '../chats/state';
import { createCalendarUrl } from '../events/calendar-file';
import { removeFromFutureEvents, removeTeamFromFutureEvents } from '../events/state';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { isMissingId } from '../record-access';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { canManageTeamMembers, label } from './record-access';
import { labelsOf } from './records';
import { createLabel, directoryOf } from './state';

export const labelHandlers: Handlers<ContactsMethods> = {
  getContactLabels: allow('waiting', (_, { world, club, pass }) => {
    const teams = pass?.drawnPage?.teams;
    const asPublished = (one: ContactLabel) =>
      teams?.has(one.contactLabelId) ? { ...one, sitesData: teams.get(one.contactLabelId) } : one;
    return { contactLabels: labelsOf(world, club).map(asPublished) };
  }),

  saveUpdateContactLabel: ({ contactLabelId, before: had, ...asked }, session) => {
    const { world, club, clubRecord, rights } = session;
    const known = isMissingId(contactLabelId) ? undefined : label(session, contactLabelId, 'see');
    refuseUnless(!known || isLive(known), 'This team or group has been deleted');
    const above = isMissingId(asked.parentContactLabelId)
      ? undefined
      : label(session, asked.parentContactLabelId, 'see');
    // A manager may also describe a new group that they create below their own.
    const manages = canManageTeamMembers(session, (known ?? above)?.contactLabelId ?? 0);
    const allowed = allowedChanges(
      asked as Partial<ContactLabel>,
      labelWriters,
      (who) => (who === 'manager' || !known ? manages || rights.canSetUpClub : rights[who]),
      'Only managers of this group can do this',
    );
    const fields = mergeIntoLatest<ContactLabel>(
      known ?? {},
      allowed,
      had as Partial<ContactLabel> | undefined,
    );
    const name = fields.name ?? known?.name ?? '';
    refuseUnless(name.trim(), 'A team or group needs a name');
    refuseUnless(
      !known || !above || !isUnder(session, above.contactLabelId, known.contactLabelId),
      'A group can’t be inside itself',
    );

    const parentId = above?.contactLabelId ?? 0;
    const kindWithoutPlayers = fields.displayAddressBook ? 'section' : 'group';
    const kind = fields.displayTeam ? 'team' : kindWithoutPlayers;
    const id = known?.contactLabelId ?? world.addTeam({ club, name, kind, parentId }).teamId;
    const before = known ?? {
      ...createLabel(id, clubRecord.addressBookId, name, id),
      createdDateTimestamp: Date.now(),
    };
    // Payments are shown by section, and a new club has no section yet. So its first team is also a section.
    const isFirst =
      !known &&
      kind === 'team' &&
      !world.isDemo(club) &&
      !world.teamsOf(club).some(({ kind, teamId }) => kind === 'team' && teamId !== id);
    if (isFirst) {
      fields.displayAddressBook = true;
    }
    const moved =
      fields.parentContactLabelId === undefined ? {} : { parentSectionContactLabelId: sectionAt(above) };
    const mailNames = new Set(
      labelsOf(world, club).flatMap((other) =>
        isLive(other) && isInCurrentSeason(other) && other.contactLabelId !== id
          ? (other.emailUserName ?? [])
          : [],
      ),
    );
    if (!known) {
      fields.emailUserName = freeName(fields.emailUserName || (before.emailUserName ?? ''), mailNames);
    }
    const isTaken = !!fields.emailUserName && mailNames.has(fields.emailUserName);
    const isAsked = fields.emailUserName !== known?.emailUserName;
    refuseUnless(!isTaken || !isAsked, 'Another team has this email address');
    const contactLabel = storeLabel(session, { ...before, ...fields, ...moved, name });
    const isPlaced = known && fields.parentContactLabelId !== undefined && fields.orderIndex !== undefined;
    const others = [
      ...(isPlaced ? place(session, contactLabel) : []),
      ...(known ? settleBelow(session, contactLabel) : []),
    ];
    return { contactLabel, ...(others.length && { contactLabels: others }) };
  },

  reorderContactLabel: ({ contactLabelId, parentContactLabelId, orderIndex }, session) => {
    const known = label(session, contactLabelId, 'setUp');
    const above = isMissingId(parentContactLabelId) ? undefined : label(session, parentContactLabelId, 'see');
    const parentId = above?.contactLabelId ?? 0;
    // Another administrator may have moved one of these groups meanwhile.
    refuseUnless(!isUnder(session, parentId, known.contactLabelId), 'A group can’t be inside itself');
    const moved = {
      ...known,
      parentContactLabelId: parentId,
      orderIndex,
      parentSectionContactLabelId: sectionAt(above),
    };
    return { contactLabels: [...place(session, moved), ...settleBelow(session, moved)] };
  },

  deleteContactLabel: ({ contactLabelId }, session) => {
    const { world, club } = session;
    const gone = label(session, contactLabelId, 'setUp');
    const id = gone.contactLabelId;
    const childLabels = labelsOf(world, club).filter(
      (other) => isLive(other) && other.parentContactLabelId === id,
    );
    if (childLabels.length) return { childLabels };

    removeTeamFromFutureEvents(world, club, id, () => {
      world.teams.delete(id);
      const left = world.members(club).filter(({ roles }) => roles.some(({ teamId }) => teamId === id));
      for (const member of left) {
        const roles = member.roles.filter(({ teamId }) => teamId !== id);
        Object.assign(member, { roles, edited: Date.now() });
      }
      removeFromFutureEvents(world, club, left, id);
    });
    chatsOf(world).detachFromTeam(id);
    // Store this last: ending the invitations to events of the section above still needs the team.
    storeLabel(session, { ...gone, deletedDate: Date.now() });
    return { deletedContactLabelIds: [id] };
  },

  showMembershipSeason: ({ contactLabelId }, session) => ({
    contactLabel: label(session, contactLabelId, 'setUp'),
  }),

  getTeamCalendar: ({ contactLabelId }, session) => {
    const url = createCalendarUrl(session, label(session, contactLabelId, 'follow').contactLabelId);
    refuseUnless(url, 'Team has no ics file');
    return { url };
  },
};

/**
 * Returns an email name that no other team has, such as "under12otters2". The simple name may be taken, because a team
 * keeps its email name when it is renamed.
 */
function freeName(name: string, taken: ReadonlySet<string>): string {
  let free = name;
  for (let next = 2; taken.has(free); next++) {
    free = `${name}${next}`;
  }
  return free;
}

/** The section to which the children of this label belong. */
const sectionAt = (above?: ContactLabel): number =>
  (above?.displayAddressBook ? above.contactLabelId : above?.parentSectionContactLabelId) ?? 0;

/** Updates the section of everything below a label after that label has moved or changed. */
function settleBelow(session: Session, above: ContactLabel): ContactLabel[] {
  const parentSectionContactLabelId = sectionAt(above);
  return labelsOf(session.world, session.club)
    .filter((label) => isLive(label) && label.parentContactLabelId === above.contactLabelId)
    .filter((label) => label.parentSectionContactLabelId !== parentSectionContactLabelId)
    .flatMap((label) => {
      const settled = storeLabel(session, { ...label, parentSectionContactLabelId });
      return [settled, ...settleBelow(session, settled)];
    });
}

/** Moves a label to its new position. The labels after it move down. */
function place(session: Session, moved: ContactLabel): ContactLabel[] {
  const { contactLabelId, parentContactLabelId, orderIndex } = moved;
  const siblings = labelsOf(session.world, session.club)
    .filter((other) => isLive(other) && !other.archiveSeasonId && other.contactLabelId !== contactLabelId)
    .filter((other) => other.parentContactLabelId === parentContactLabelId)
    .sort((a, b) => a.orderIndex - b.orderIndex);
  siblings.splice(orderIndex, 0, moved);
  return siblings.map((other, index) => storeLabel(session, { ...other, orderIndex: index }));
}

/** Stores a changed label, and makes other devices load it. */
export function storeLabel({ world, club, clubRecord }: Session, label: ContactLabel): ContactLabel {
  const { contactLabelId: teamId, name, parentContactLabelId: parentId, orderIndex } = label;
  const { labels } = directoryOf(world);
  const { name: before = name } = labels.get(teamId) ?? {};
  labels.set(teamId, label);
  const team = world.teams.get(teamId);
  if (team) {
    Object.assign(team, { name, parentId, orderIndex });
  }
  if (name !== before) {
    for (const follow of world.teamRenamedListeners) {
      follow(club, { teamId, previousName: before, name });
    }
  }
  // Other devices load the labels again when the club’s record is newer than theirs.
  clubRecord.lastEditedTimestamp = Date.now();
  return label;
}

function isUnder(session: Session, contactLabelId: number, above: number): boolean {
  const climbed = new Set<number>();
  let id = contactLabelId;
  while (id > 0 && !climbed.has(id)) {
    if (id === above) return true;
    climbed.add(id);
    id = session.world.teams.get(id)?.parentId ?? 0;
  }
  return false;
}
