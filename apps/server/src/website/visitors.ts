import { fullName } from '@common/members';
import type { TeamSiteData } from '@common/wire/contacts';
import type { VisitorForm } from '@common/wire/website';
import { areaState } from '../area-state';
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
import type { World } from '../world';

const visitorLetter: LetterTemplate<{ form: VisitorForm; memberName?: string }> = {
  en: ({ form, memberName }) => ({
    subject: `A message from the website${memberName ? ` for ${memberName}` : ''}`,
    text: visitorMessageText(form, { name: 'From', email: 'Email', phone: 'Phone' }),
  }),
  es: ({ form, memberName }) => ({
    subject: `Un mensaje desde la web${memberName ? ` para ${memberName}` : ''}`,
    text: visitorMessageText(form, { name: 'De', email: 'Correo', phone: 'Teléfono' }),
  }),
};

/** The text of a message from the website, followed by the sender’s contact details. */
function visitorMessageText(form: VisitorForm, labels: Record<'name' | 'email' | 'phone', string>): string {
  const { firstName = '', lastName = '', email = '', phone = '', message = '' } = form;
  const contactDetails = [
    { label: labels.name, value: `${firstName} ${lastName}`.trim() },
    { label: labels.email, value: email.trim() },
    { label: labels.phone, value: phone.trim() },
  ];
  const lines = contactDetails.filter(({ value }) => value).map(({ label, value }) => `${label}: ${value}`);
  return [message.trim(), '', ...lines].join('\n');
}

/** The website from which a visitor sends a message, and the visitor’s network address. */
export interface VisitorContext {
  world: World;
  club: string;
  visitorIpAddress: string;
}

function administratorIdsOf(world: World, club: string): number[] {
  const administrators = world
    .members(club)
    .filter(({ isAdministrator, waiting }) => isAdministrator && !waiting);
  return administrators.map(({ userAccountId }) => userAccountId);
}

/**
 * Sends a visitor’s message to the people whom the website’s settings name for such messages. If they name nobody, or only
 * people who have left the club, the club’s administrators get it. Returns false if the receivers have got too many letters today.
 */
export function sendMessageToClub(visitor: VisitorContext, listName: string, message: LetterText): boolean {
  const { world, club } = visitor;
  const record = world.clubs.get(club);
  refuseUnless(record, 'We can’t find this club');
  const sender: Sender = { ...visitor, userId: 0 };
  const addresses = addressesForMessages(record.sitesData?.clubEmail ?? {}, listName).filter(
    (address) => !belongsToFormerMember(world, club, address),
  );
  if (!addresses.length) {
    return sendLetter(sender, administratorIdsOf(world, club), freeTextLetter, message).length > 0;
  }

  const reachedAddresses = addresses.filter((address) =>
    sendLetterToAddress(sender, address, 'en', freeTextLetter, message, { isKnownAddress: true }),
  );
  return reachedAddresses.length > 0;
}

/** Whether only people who have left the club use this email address. */
function belongsToFormerMember(world: World, club: string, address: string): boolean {
  const hasAddress = (person: { email: string } | undefined) =>
    person?.email.trim().toLowerCase() === address.trim().toLowerCase();
  const isOfMember = world
    .members(club)
    .some(({ userAccountId }) => hasAddress(world.personIn(club, userAccountId)));
  if (isOfMember) return false;

  const formerContacts = [...(directoryOf(world).formerMembers.get(club)?.values() ?? [])];
  return formerContacts.some(
    (contact) => hasAddress(contact) || hasAddress(world.accounts.get(contact.userAccountId)),
  );
}

/** The email addresses in one of the lists of people who receive visitors’ messages. */
function addressesForMessages(lists: Record<string, readonly string[]>, listName: string): string[] {
  const withoutEmptyEntries = (addresses: readonly string[] = []) =>
    addresses.filter((address) => address.trim());
  if (Object.hasOwn(lists, listName)) return withoutEmptyEntries(lists[listName]);

  // Pages that were published earlier may contain a list name that no longer exists. Then use the first list with an
  // address.
  const fallbackList = Object.values(lists).find((addresses) => withoutEmptyEntries(addresses).length);
  return withoutEmptyEntries(fallbackList);
}

/**
 * Sends a visitor’s message to a member. If the member can’t be reached, for example because they have left the team or
 * have never opened the app, the club’s administrators get the message.
 */
export function sendMessageToMember(
  visitor: VisitorContext,
  userAccountId: number,
  form: VisitorForm,
  canBeContacted: boolean,
): boolean {
  const { world, club } = visitor;
  const sender: Sender = { ...visitor, userId: 0 };
  // Some members have given the club only a phone number. They get the message as a text message.
  const options = { allowsTextMessages: true };
  if (canBeContacted) {
    const reachedMembers = sendLetter(sender, [userAccountId], visitorLetter, { form }, options);
    if (reachedMembers.length) return true;
  }

  // This also finds the names of former members.
  const member = new Contacts(world, club).find(userAccountId);
  const memberName = safeName(fullName(member ?? {}));
  const administratorIds = administratorIdsOf(world, club);
  return sendLetter(sender, administratorIds, visitorLetter, { form, memberName }, options).length > 0;
}

/**
 * After the first call, members who leave a team or the club are also removed from the team’s contacts on the website.
 * Further calls change nothing.
 */
export const startRemovingFormerContacts = areaState((world) => {
  world.memberLeftListeners.push((club, userAccountId) => removeContactFromTeams(world, club, userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    removeContactFromTeams(world, club, userAccountId, teamId),
  );
  return {};
});

/** Removes a member from the contacts on the page of a team, or on those of all teams if there is no `teamId`. */
function removeContactFromTeams(world: World, club: string, userAccountId: number, teamId?: number): void {
  const { labels } = directoryOf(world);
  const teams = labelsOf(world, club).filter(
    ({ contactLabelId }) => teamId === undefined || contactLabelId === teamId,
  );
  for (const team of teams) {
    const sitesData = removeContact(team.sitesData, userAccountId);
    const hasChanged = sitesData !== team.sitesData;
    if (hasChanged) {
      labels.set(team.contactLabelId, { ...team, sitesData });
      loadTeamsAgainOnDevices(world, club);
    }
  }
}

function loadTeamsAgainOnDevices(world: World, club: string): void {
  const record = world.clubs.get(club);
  // The time tells devices that the club has changed, so that they load its teams again.
  if (record) {
    record.lastEditedTimestamp = Date.now();
  }
}

/** Removes somebody from the contacts on a team’s page. */
export function removeContact(
  sitesData: TeamSiteData | undefined,
  userAccountId: number,
): TeamSiteData | undefined {
  const contacts = sitesData?.teamPage?.contacts ?? [];
  const otherContacts = contacts.filter((contact) => contact.userAccountId !== userAccountId);
  const isContact = otherContacts.length < contacts.length;
  if (!isContact) return sitesData;
  return { ...sitesData, teamPage: { ...sitesData?.teamPage, contacts: otherContacts } };
}
