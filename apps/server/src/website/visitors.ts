import { fullName } from '@common/members';
import type { TeamSiteData } from '@common/wire/contacts';
import type { VisitorForm } from '@common/wire/website';
import { Contacts, labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { refuseUnless } from '../handlers';
import {
  freeTextLetter,
  safeName,
  sendLetter,
  sendLetterToAddress,
  type LetterTemplate,
  type LetterText,
  type Sender,
} from '../letters';
import { areaState, type World } from '../world';

const visitorLetter: LetterTemplate<{ written: VisitorForm; whom?: string }> = {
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

/**
 * To whom the club has named for it in the settings of its website, or else to who runs the club. False when they had enough
 * mail.
 */
export function writeToClub(visit: Visit, list: string, written: LetterText): boolean {
  const { world, club } = visit;
  const record = world.clubs.get(club);
  refuseUnless(record, 'There is no such club');
  const lists = record.sitesData?.clubEmail ?? {};
  const named = (addresses: readonly string[] = []) => addresses.filter((address) => address.trim());
  // A page that was published before the club renamed its lists still names the old one.
  const isRenamed = !Object.hasOwn(lists, list);
  const addresses = named(isRenamed ? Object.values(lists).find((one) => named(one).length) : lists[list]);
  const sender: Sender = { ...visit, userId: 0 };
  if (!addresses.length)
    return sendLetter(sender, administratorsOf(world, club), freeTextLetter, written).length > 0;
  return (
    addresses.filter((one) => sendLetterToAddress(sender, one, 'en', freeTextLetter, written, true)).length >
    0
  );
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
  if (isOffered && sendLetter(sender, [userAccountId], visitorLetter, { written }, choice).length)
    return true;

  // Of who has left, the club knows no more than it did.
  const whom = safeName(fullName(new Contacts(world, club).find(userAccountId) ?? {}));
  return (
    sendLetter(sender, administratorsOf(world, club), visitorLetter, { written, whom }, choice).length > 0
  );
}

/** Who has left a team, or the club, stays on no page of theirs as somebody to write to. */
export const followPages = areaState((world) => {
  world.memberLeftListeners.push((club, userAccountId) => takeFromPages(world, club, userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    takeFromPages(world, club, userAccountId, teamId),
  );
  return {};
});

function takeFromPages(world: World, club: string, userAccountId: number, teamId?: number): void {
  const { labels } = directoryOf(world);
  for (const label of labelsOf(world, club)) {
    if (teamId !== undefined && label.contactLabelId !== teamId) continue;
    const sitesData = withoutContact(label.sitesData, userAccountId);
    if (sitesData === label.sitesData) continue;
    labels.set(label.contactLabelId, { ...label, sitesData });
    const record = world.clubs.get(club);
    // Other devices ask for the labels again then.
    if (record) {
      record.lastEditedTimestamp = Date.now();
    }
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
