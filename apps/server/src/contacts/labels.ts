import { isLive } from '@common/members';
import type { ContactLabel, ContactsMethods } from '@common/wire/contacts';
import { calendarFile } from '../events/calendar-file';
import { allow, type Handlers, insist, type Session } from '../handlers';
import { mayEditSite } from '../website/rights';
import { labelsOf } from './records';
import { directoryOf, plainLabel } from './state';

/** What webmasters may send of any team. The app names who asks in each request. */
const siteFields = new Set(['sitesData', 'userAccountId']);

export const labelHandlers: Handlers<ContactsMethods> = {
  getContactLabels: allow('waiting', (_, { world, club }) => ({ contactLabels: labelsOf(world, club) })),

  saveUpdateContactLabel: ({ contactLabelId, ...fields }, session) => {
    const { world, club, clubRecord } = session;
    const known = contactLabelId && contactLabelId > 0 ? find(session, contactLabelId) : undefined;
    const above = fields.parentContactLabelId ?? 0;
    const isSite = !!known && Object.keys(fields).every((name) => siteFields.has(name));
    insist(
      session.administrator ||
        session.manages(known?.contactLabelId ?? above) ||
        (isSite && mayEditSite(world, club, session.userId)),
      'Only managers of this group may do this',
    );
    const name = fields.name ?? known?.name ?? '';
    insist(name.trim(), 'A team or group needs a name');
    const parent = above > 0 ? find(session, above) : undefined;
    insist(!known || !isUnder(session, above, known.contactLabelId), 'A group can’t stand under itself');

    const kind = fields.displayTeam ? 'team' : fields.displayAddressBook ? 'section' : 'group';
    const id = known?.contactLabelId ?? world.addTeam({ club, name, kind, parentId: above }).teamId;
    const before = known ?? {
      ...plainLabel(id, clubRecord.addressBookId, name, id),
      createdDateTimestamp: Date.now(),
    };
    const section = parent?.displayAddressBook ? parent.contactLabelId : parent?.parentSectionContactLabelId;
    const moved =
      fields.parentContactLabelId === undefined ? {} : { parentSectionContactLabelId: section ?? 0 };
    const own = { name, contactLabelId: id, addressBookId: clubRecord.addressBookId };
    const contactLabel = keepLabel(session, { ...before, ...fields, ...moved, ...own });
    const isPlaced = known && above > 0 && fields.orderIndex !== undefined;
    return { contactLabel, ...(isPlaced && { contactLabels: place(session, contactLabel) }) };
  },

  reorderContactLabel: ({ contactLabelId, parentContactLabelId, orderIndex }, session) => {
    insist(session.administrator, 'Only administrators may do this');
    const label = find(session, contactLabelId);
    return { contactLabels: place(session, { ...label, parentContactLabelId, orderIndex }) };
  },

  deleteContactLabel: ({ contactLabelId }, session) => {
    const { world, club } = session;
    insist(session.administrator, 'Only administrators may do this');
    const label = find(session, contactLabelId);
    const childLabels = labelsOf(world, club).filter(
      (other) => isLive(other) && other.parentContactLabelId === contactLabelId,
    );
    if (childLabels.length) return { childLabels };
    keepLabel(session, { ...label, deletedDate: Date.now() });
    world.teams.delete(contactLabelId);
    for (const member of world.members(club)) {
      const roles = member.roles.filter(({ teamId }) => teamId !== contactLabelId);
      if (roles.length < member.roles.length) Object.assign(member, { roles, edited: Date.now() });
    }
    return { deletedContactLabelIds: [contactLabelId] };
  },

  showMembershipSeason: ({ contactLabelId }, session) => {
    insist(session.administrator, 'Only administrators may do this');
    return { contactLabel: find(session, contactLabelId) };
  },

  getTeamCalendar: ({ contactLabelId }, session) => {
    const { world, club, userId, administrator } = session;
    find(session, contactLabelId);
    const family = world.members(club).filter((member) => session.speaksFor(member.userAccountId));
    const isTheirs = family.some(({ roles }) => roles.some(({ teamId }) => teamId === contactLabelId));
    insist(
      administrator || isTheirs || world.manages(club, userId, contactLabelId),
      'You are not on this team',
    );
    const url = calendarFile(session, contactLabelId);
    insist(url, 'Team has no ics file');
    return { url };
  },
};

function find({ world, club }: Session, contactLabelId: number): ContactLabel {
  const label = labelsOf(world, club).find((known) => known.contactLabelId === contactLabelId);
  insist(label, 'There is no such team or group');
  return label;
}

/** Puts a label in its place among its siblings, which make room. */
function place(session: Session, label: ContactLabel): ContactLabel[] {
  const { contactLabelId, parentContactLabelId, orderIndex } = label;
  const siblings = labelsOf(session.world, session.club)
    .filter((other) => isLive(other) && !other.archiveSeasonId && other.contactLabelId !== contactLabelId)
    .filter((other) => other.parentContactLabelId === parentContactLabelId)
    .sort((a, b) => a.orderIndex - b.orderIndex);
  siblings.splice(orderIndex, 0, label);
  return siblings.map((other, index) => keepLabel(session, { ...other, orderIndex: index }));
}

/** Stores a changed label, and has other devices hear of it. */
export function keepLabel({ world, clubRecord }: Session, label: ContactLabel): ContactLabel {
  directoryOf(world).labels.set(label.contactLabelId, label);
  const team = world.teams.get(label.contactLabelId);
  const { name, parentContactLabelId: parentId, orderIndex } = label;
  if (team) Object.assign(team, { name, parentId, orderIndex });
  // Other devices ask for the labels again when the club's record is newer than theirs.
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
