import { fullName } from '@common/members';
import type { TeamSiteData } from '@common/wire/contacts';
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
import { areaState, type World } from '../world';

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

const visitorOf = (world: World, club: string): Sender => ({ world, club, userId: 0, isVisitor: true });

const administratorsOf = (world: World, club: string): number[] =>
  world
    .members(club)
    .filter(({ administrator, waiting }) => administrator && !waiting)
    .map(({ userAccountId }) => userAccountId);

/** To one of the club's lists, which the page names; who is on it stays here. False when they had enough mail. */
export function writeToClub(world: World, club: string, list: string, written: Written): boolean {
  const lists = world.clubs.get(club)?.sitesData?.clubEmail ?? {};
  insist(Object.keys(lists).length, 'This club has no address for messages yet');
  // A page that was published before the club renamed its lists still names the old one.
  const named = Object.hasOwn(lists, list) ? lists[list] : undefined;
  const addresses = [named, ...Object.values(lists)].find((one) => one?.some((address) => address.trim()));
  const visitor = visitorOf(world, club);
  if (!addresses) return writeTo(visitor, administratorsOf(world, club), asWritten, written).length > 0;
  return addresses.filter((address) => writeToAddress(visitor, address, 'en', asWritten, written)).length > 0;
}

/** To a member whom the site offers for that, or else to who runs the club: some coaches have yet to open the app. */
export function writeToMember(
  world: World,
  club: string,
  userAccountId: number,
  written: VisitorForm,
): boolean {
  const visitor = visitorOf(world, club);
  // Some gave the club only a number.
  const choice = { texts: true };
  if (writeTo(visitor, [userAccountId], visitorLetter, { written }, choice).length) return true;
  const whom = asName(fullName(world.personIn(club, userAccountId) ?? {}));
  return writeTo(visitor, administratorsOf(world, club), visitorLetter, { written, whom }, choice).length > 0;
}

/** Who has left the club reads no more of what visitors write to it, unless somebody there has the same address. */
export const followReaders = areaState((world) => {
  world.followLeaving.push((club, userAccountId, left) => {
    const record = world.clubs.get(club);
    const { clubEmail } = record?.sitesData ?? {};
    if (!record || !clubEmail) return;
    const there = new Set(
      world.members(club).flatMap((one) => emailsOf(world, one.userAccountId, one.entered)),
    );
    const gone = new Set(
      emailsOf(world, userAccountId, left?.entered).filter((address) => address && !there.has(address)),
    );
    const isGone = (address: string) => gone.has(address.trim().toLowerCase());
    if (!Object.values(clubEmail).flat().some(isGone)) return;
    const lists = Object.entries(clubEmail).map(([name, list]) => [name, list.filter((one) => !isGone(one))]);
    record.sitesData = { ...record.sitesData, clubEmail: Object.fromEntries(lists) };
    record.lastEditedTimestamp = Date.now();
  });
  return {};
});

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
