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
    text: visitorMessageText(written, { from: 'From', email: 'Email', phone: 'Phone' }),
  }),
  es: ({ written, whom }) => ({
    subject: `Un mensaje desde la web${whom ? ` para ${whom}` : ''}`,
    text: visitorMessageText(written, { from: 'De', email: 'Correo', phone: 'Teléfono' }),
  }),
};

/** The text of a message from the website, followed by the sender’s contact details. */
function visitorMessageText(written: VisitorForm, words: Record<'from' | 'email' | 'phone', string>): string {
  const { firstName = '', lastName = '', email = '', phone = '', message = '' } = written;
  const about = { from: `${firstName} ${lastName}`, email, phone };
  const lines = Object.entries(about).flatMap(([name, value]) =>
    value.trim() ? `${words[name as keyof typeof about]}: ${value.trim()}` : [],
  );
  return [message.trim(), '', ...lines].join('\n');
}

/** The website from which a visitor sends a message, and the visitor’s network address. */
export interface VisitorContext {
  world: World;
  club: string;
  visitorIpAddress: string;
}

const administratorIdsOf = (world: World, club: string): number[] =>
  world
    .members(club)
    .filter(({ isAdministrator, waiting }) => isAdministrator && !waiting)
    .map(({ userAccountId }) => userAccountId);

/**
 * Sends a message to the people whom the club has named for this in its website’s settings, or otherwise to its
 * administrators. Returns false if they have received too many letters today.
 */
export function sendMessageToClub(visit: VisitorContext, list: string, written: LetterText): boolean {
  const { world, club } = visit;
  const record = world.clubs.get(club);
  refuseUnless(record, 'We can’t find this club');
  const lists = record.sitesData?.clubEmail ?? {};
  const named = (addresses: readonly string[] = []) => addresses.filter((address) => address.trim());
  // If the club has renamed its lists, pages that were published before still contain the old names.
  const isRenamed = !Object.hasOwn(lists, list);
  const addresses = named(isRenamed ? Object.values(lists).find((one) => named(one).length) : lists[list]);
  const sender: Sender = { ...visit, userId: 0 };
  if (!addresses.length)
    return sendLetter(sender, administratorIdsOf(world, club), freeTextLetter, written).length > 0;
  return (
    addresses.filter((one) => sendLetterToAddress(sender, one, 'en', freeTextLetter, written, true)).length >
    0
  );
}

/**
 * Sends a message to a member who can be contacted on the website. If that isn’t possible, the club’s administrators
 * get it, for example because the member has never opened the app or has left the team.
 */
export function sendMessageToMember(
  visit: VisitorContext,
  userAccountId: number,
  written: VisitorForm,
  canBeContacted: boolean,
): boolean {
  const { world, club } = visit;
  const sender: Sender = { ...visit, userId: 0 };
  // Some members have only given the club a phone number.
  const choice = { allowsTextMessages: true };
  if (canBeContacted && sendLetter(sender, [userAccountId], visitorLetter, { written }, choice).length)
    return true;

  // If the member has left, use the name that the club stored then.
  const whom = safeName(fullName(new Contacts(world, club).find(userAccountId) ?? {}));
  return (
    sendLetter(sender, administratorIdsOf(world, club), visitorLetter, { written, whom }, choice).length > 0
  );
}

/** From now on, removes members who leave a team or the club from the team’s contacts on the website. */
export const removeFormerContacts = areaState((world) => {
  world.memberLeftListeners.push((club, userAccountId) => removeContactFromTeams(world, club, userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    removeContactFromTeams(world, club, userAccountId, teamId),
  );
  return {};
});

function removeContactFromTeams(world: World, club: string, userAccountId: number, teamId?: number): void {
  const { labels } = directoryOf(world);
  for (const label of labelsOf(world, club)) {
    if (teamId !== undefined && label.contactLabelId !== teamId) continue;
    const sitesData = removeContact(label.sitesData, userAccountId);
    if (sitesData === label.sitesData) continue;
    labels.set(label.contactLabelId, { ...label, sitesData });
    const record = world.clubs.get(club);
    // This makes other devices load the teams again.
    if (record) {
      record.lastEditedTimestamp = Date.now();
    }
  }
}

/** Removes somebody from the contacts on a team’s page. */
export function removeContact(
  site: TeamSiteData | undefined,
  userAccountId: number,
): TeamSiteData | undefined {
  const { contacts } = site?.teamPage ?? {};
  if (!contacts?.some((entry) => entry.userAccountId === userAccountId)) return site;
  const others = contacts.filter((entry) => entry.userAccountId !== userAccountId);
  return { ...site, teamPage: { ...site?.teamPage, contacts: others } };
}
