import { mailNameOf } from '@common/mail-name';
import { fullName } from '@common/members';
import type { TeamSiteData } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { VisitorForm } from '@common/wire/website';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { insist } from '../handlers';
import {
  asName,
  asWritten,
  writeTo,
  writeToAddress,
  type Letter,
  type Sender,
  type Written,
} from '../letters';
import { isSamePerson } from '../registration/same-person';
import { areaState, type Account, type World } from '../world';

const visitorLetter: Letter<{ written: VisitorForm; whom?: string }> = {
  en: ({ written, whom }) => ({
    subject: `A message from the website${whom ? ` for ${whom}` : ''}`,
    text: told(written, { from: 'From', email: 'Email', phone: 'Phone' }),
  }),
  es: ({ written, whom }) => ({
    subject: `Un mensaje desde la web${whom ? ` para ${whom}` : ''}`,
    text: told(written, { from: 'De', email: 'Correo', phone: 'Teléfono' }),
  }),
};

/** The message, and below it who wrote it and how to answer. */
function told(written: VisitorForm, words: Record<'from' | 'email' | 'phone', string>): string {
  const { firstName = '', lastName = '', email = '', phone = '', message = '' } = written;
  const about = { from: `${firstName} ${lastName}`, email, phone };
  const lines = Object.entries(about).flatMap(([name, value]) =>
    value.trim() ? `${words[name as keyof typeof about]}: ${value.trim()}` : [],
  );
  return [message.trim(), '', ...lines].join('\n');
}

/** Where it is written, and from which address on the net. */
export interface Visit {
  world: World;
  club: string;
  visitor: string;
}

const administratorsOf = (world: World, club: string): number[] =>
  world
    .members(club)
    .filter(({ administrator, waiting }) => administrator && !waiting)
    .map(({ userAccountId }) => userAccountId);

/** To one of the club's lists, which the page names; who is on it stays here. False when they had enough mail. */
export function writeToClub(visit: Visit, list: string, written: Written): boolean {
  const { world, club } = visit;
  const record = world.clubs.get(club);
  const lists = record?.sitesData?.clubEmail ?? {};
  insist(record && Object.keys(lists).length, 'This club has no address for messages yet');
  // A page that was published before the club renamed its lists still names the old one.
  const named = Object.hasOwn(lists, list) ? lists[list] : undefined;
  const asked = [named, ...Object.values(lists)].find((one) => one?.some((address) => address.trim()));
  // What is for the welfare officer, who has left, isn't for those who read about the bar.
  const addresses = asked?.filter((address) => !isFormer(world, record, address)) ?? [];
  const sender: Sender = { ...visit, userId: 0 };
  if (!addresses.some((address) => address.trim()))
    return writeTo(sender, administratorsOf(world, club), asWritten, written).length > 0;
  return addresses.filter((address) => writeToAddress(sender, address, 'en', asWritten, written)).length > 0;
}

/**
 * To a member whom the site offers for that, or else to who runs the club: some coaches have yet to open the app, and others
 * have left the team since the visitor opened its page.
 */
export function writeToMember(
  visit: Visit,
  userAccountId: number,
  written: VisitorForm,
  isOffered: boolean,
): boolean {
  const { world, club } = visit;
  const sender: Sender = { ...visit, userId: 0 };
  // Some gave the club only a number.
  const choice = { texts: true };
  if (isOffered && writeTo(sender, [userAccountId], visitorLetter, { written }, choice).length) return true;
  // Of who has left, the club knows no more than it did.
  const whom = asName(fullName(new Contacts(world, club).find(userAccountId) ?? {}));
  return writeTo(sender, administratorsOf(world, club), visitorLetter, { written, whom }, choice).length > 0;
}

interface Former extends Pick<Account, 'firstName' | 'lastName' | 'dob'> {
  addressId?: number;
  emails: string[];
}

/** By club: who has left it while messages from visitors went to them. Nobody who has left stays on a team's page. */
export const formerReaders = areaState((world) => {
  const clubs = new Map<string, Map<number, Former>>();
  world.followLeaving.push((club, userAccountId, left) => {
    takeFromPages(world, club, userAccountId);
    const account = left?.entered ?? world.accounts.get(userAccountId);
    const listed = listedIn(world.clubs.get(club));
    // Whom the club chooses later reads for it from outside.
    const emails = emailsOf(world, userAccountId, left?.entered).filter((address) => listed.has(address));
    if (!account || !emails.length) return;
    const { firstName, lastName, dob } = account;
    const former = { firstName, lastName, dob, addressId: left?.addressId, emails };
    clubs.set(club, new Map(clubs.get(club)).set(userAccountId, former));
  });
  world.followTeams.push((club, userAccountId, teamId) => takeFromPages(world, club, userAccountId, teamId));
  return clubs;
});

const plain = (address: string) => address.trim().toLowerCase();

const listedIn = (record: Pick<ClubRecord, 'sitesData'> | undefined): ReadonlySet<string> =>
  new Set(Object.values(record?.sitesData?.clubEmail ?? {}).flatMap((list) => list.map(plain)));

/** Whom a club has taken off its lists and puts there again reads for it from outside. */
export function followLists(world: World, club: string): void {
  const listed = listedIn(world.clubs.get(club));
  for (const former of formerReaders(world).get(club)?.values() ?? [])
    former.emails = former.emails.filter((address) => listed.has(address));
}

/**
 * Who has left the club reads no more of what visitors write to it, unless somebody there has the same address, or it is the
 * club's own, which others read after them.
 */
function isFormer(
  world: World,
  record: Pick<ClubRecord, 'club' | 'websiteDomain'>,
  address: string,
): boolean {
  const { club } = record;
  const theirs = [...(formerReaders(world).get(club)?.values() ?? [])].filter(({ emails }) =>
    emails.includes(plain(address)),
  );
  if (!theirs.length) return false;
  const members = world.members(club).filter(({ waiting }) => !waiting);
  const isHere = members.some(({ userAccountId, addressId, entered, guardianIds }) => {
    if (emailsOf(world, userAccountId, entered).includes(plain(address))) return true;
    // Whose son has the same name is still gone.
    const account = guardianIds.length ? undefined : world.recordOf(club, userAccountId);
    // Somebody may have two entries, or go on with another account.
    return theirs.some(
      (one) =>
        one.addressId === addressId ||
        (!!account && isSamePerson(account, { ...one, dateOfBirth: one.dob ?? '' })),
    );
  });
  return !isHere && !theirs.every((one) => isOfClub(address, record, one));
}

/** It has the name of the club, and not also that of who reads it. */
function isOfClub(
  address: string,
  { club, websiteDomain = '' }: Pick<ClubRecord, 'club' | 'websiteDomain'>,
  { firstName, lastName }: Pick<Account, 'firstName' | 'lastName'>,
): boolean {
  const [mailbox = '', domain = ''] = address.split('@');
  const [named, clubs] = [mailNameOf(mailbox), mailNameOf(club)];
  const names = [firstName, lastName].flatMap((name) => [
    name,
    // Some have two, of which an address may hold one. "de la" stands in many by chance.
    ...name.split(/[\s-]+/).filter((word) => word.length > 3),
  ]);
  const isNamed = names.some((name) => {
    const own = mailNameOf(name);
    // A club may be called like its founder.
    return own.length > 1 && (clubs.includes(own) ? named.replace(clubs, '') : named).includes(own);
  });
  const isTheirs = mailNameOf(address).includes(clubs) || websiteDomain.includes(domain);
  return isTheirs && !isNamed;
}

function emailsOf(world: World, userAccountId: number, entered?: { email: string }): string[] {
  const account = world.accounts.get(userAccountId);
  return [account, entered].flatMap((one) => plain(one?.email ?? '') || []);
}

/** Visitors write to nobody there who isn't on the team any more, or in the club. */
function takeFromPages(world: World, club: string, userAccountId: number, teamId?: number): void {
  const { labels } = directoryOf(world);
  for (const label of labelsOf(world, club)) {
    if (teamId !== undefined && label.contactLabelId !== teamId) continue;
    const sitesData = withoutContact(label.sitesData, userAccountId);
    if (sitesData === label.sitesData) continue;
    labels.set(label.contactLabelId, { ...label, sitesData });
    const record = world.clubs.get(club);
    // Other devices ask for the labels again then.
    if (record) record.lastEditedTimestamp = Date.now();
  }
}

/** What a team shows of itself, without somebody to write to. */
export function withoutContact(
  site: TeamSiteData | undefined,
  userAccountId: number,
): TeamSiteData | undefined {
  const { contacts } = site?.teamPage ?? {};
  if (!contacts?.some((entry) => entry.userAccountId === userAccountId)) return site;
  const others = contacts.filter((entry) => entry.userAccountId !== userAccountId);
  return { ...site, teamPage: { ...site?.teamPage, contacts: others } };
}
