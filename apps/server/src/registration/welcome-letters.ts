import { markupToText } from '@common/markup-text';
import { checkForWelcomeLabels } from '@common/registration-options';
import type { ContactLabel } from '@common/wire/contacts';
import type { RegistrationPerson } from '@common/wire/registration';
import { registeredLetter, welcomeLetter } from '../contacts/letters';
import { freeTextLetter, greetingName, safeName, sendLetter, type Sender } from '../letters';
import type { Account } from '../world';

/** Sends a new player the welcome email that the club has written for their group, or for a section above it. */
export function sendGroupWelcome(
  sender: Sender,
  { userAccountId }: Account,
  { firstName, lastName }: RegistrationPerson,
  labels: readonly ContactLabel[],
  groupId: number | undefined,
): void {
  const { welcomeLive, welcomeSubject = '', welcomeEmail = '' } = findWelcomeSettings(labels, groupId);
  if (!welcomeLive) return;

  const insertNames = (text: string) =>
    text
      .replaceAll('!{firstName}', greetingName(sender, firstName))
      .replaceAll('!{lastName}', safeName(lastName));
  const letter = { subject: insertNames(welcomeSubject), text: insertNames(markupToText(welcomeEmail)) };
  sendLetter(sender, [userAccountId], freeTextLetter, letter, { invites: true });
}

/** Returns the settings of a group, or those of a section above it if only the section has a welcome email. */
function findWelcomeSettings(
  labels: readonly ContactLabel[],
  groupId: number | undefined,
): NonNullable<ContactLabel['registrationSettings']> {
  const findLabel = (id: number | undefined) => labels.find(({ contactLabelId }) => contactLabelId === id);
  const group = findLabel(groupId);
  if (!group) return {};

  const sectionId = checkForWelcomeLabels(group, labels);
  const labelWithEmail = findLabel(sectionId) ?? group;
  return labelWithEmail.registrationSettings ?? {};
}

/**
 * Tells the person who registered how to open the club in the app, and whether the club still has to accept somebody. If
 * a child has registered, its guardian gets this letter.
 */
export function sendRegistrationLetter(
  sender: Sender,
  { userAccountId }: Account,
  players: readonly Account[],
  isWaiting: boolean,
): void {
  const link = `${sender.world.origin}/welcome?club=${sender.club}`;
  const otherPlayers = players.filter((player) => player.userAccountId !== userAccountId);
  const others = otherPlayers.map(({ firstName }) => greetingName(sender, firstName));
  const letter = isWaiting ? registeredLetter : welcomeLetter;
  sendLetter(sender, [userAccountId], letter, { link, others }, { invites: true });
}
