import { mailNameOf } from '@common/mail-name';
import { fullName } from '@common/members';
import type { TeamSiteData } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { VisitorForm } from '@common/wire/website';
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
  const lists = world.clubs.get(club)?.sitesData?.clubEmail ?? {};
  insist(Object.keys(lists).length, 'This club has no address for messages yet');
  // A page that was published before the club renamed its lists still names the old one.
  const named = Object.hasOwn(lists, list) ? lists[list] : undefined;
  const addresses = [named, ...Object.values(lists)].find((one) => one?.some((address) => address.trim()));
  const sender: Sender = { ...visit, userId: 0 };
  if (!addresses) return writeTo(sender, administratorsOf(world, club), asWritten, written).length > 0;
  return addresses.filter((address) => writeToAddress(sender, address, 'en', asWritten, written)).length > 0;
}

/** To a member whom the site offers for that, or else to who runs the club: some coaches have yet to open the app. */
export function writeToMember(visit: Visit, userAccountId: number, written: VisitorForm): boolean {
  const { world, club } = visit;
  const sender: Sender = { ...visit, userId: 0 };
  // Some gave the club only a number.
  const choice = { texts: true };
  if (writeTo(sender, [userAccountId], visitorLetter, { written }, choice).length) return true;
  const whom = asName(fullName(world.personIn(club, userAccountId) ?? {}));
  return writeTo(sender, administratorsOf(world, club), visitorLetter, { written, whom }, choice).length > 0;
}

/**
 * Who has left the club reads no more of what visitors write to it, unless somebody there has the same address, or it is the
 * club's own, which others read after them.
 */
export const followReaders = areaState((world) => {
  world.followLeaving.push((club, userAccountId, left) => {
    const record = world.clubs.get(club);
    const { clubEmail } = record?.sitesData ?? {};
    if (!record || !clubEmail) return;
    const there = new Set(
      world.members(club).flatMap((one) => emailsOf(world, one.userAccountId, one.entered)),
    );
    const gone = new Set(
      emailsOf(world, userAccountId, left?.entered).filter(
        (address) => !there.has(address) && !isOfClub(address, record, world.accounts.get(userAccountId)),
      ),
    );
    const isGone = (address: string) => gone.has(address.trim().toLowerCase());
    if (!Object.values(clubEmail).flat().some(isGone)) return;
    const lists = Object.entries(clubEmail).map(([name, list]) => [name, list.filter((one) => !isGone(one))]);
    record.sitesData = { ...record.sitesData, clubEmail: Object.fromEntries(lists) };
    record.lastEditedTimestamp = Date.now();
  });
  return {};
});

/** It has the name of the club, and not also that of who reads it. */
function isOfClub(
  address: string,
  { club, websiteDomain = '' }: Pick<ClubRecord, 'club' | 'websiteDomain'>,
  { firstName = '', lastName = '' }: Partial<Pick<Account, 'firstName' | 'lastName'>> = {},
): boolean {
  const [mailbox = '', domain = ''] = address.split('@');
  const [named, clubs] = [mailNameOf(mailbox), mailNameOf(club)];
  const isNamed = [firstName, lastName].some((name) => {
    const own = mailNameOf(name);
    // A club may be called like its founder.
    return own.length > 1 && (clubs.includes(own) ? named.replace(clubs, '') : named).includes(own);
  });
  const isTheirs = mailNameOf(address).includes(clubs) || websiteDomain.includes(domain);
  return isTheirs && !isNamed;
}

function emailsOf(world: World, userAccountId: number, entered?: { email: string }): string[] {
  const account = world.accounts.get(userAccountId);
  return [account, entered].flatMap((one) => one?.email.trim().toLowerCase() || []);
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
