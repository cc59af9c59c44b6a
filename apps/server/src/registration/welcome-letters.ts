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
  const group = labels.find(({ contactLabelId }) => contactLabelId === groupId);
  const sectionIdWithEmail = group && checkForWelcomeLabels(group, labels);
  const sectionWithEmail = labels.find(({ contactLabelId }) => contactLabelId === sectionIdWithEmail);
  const { registrationSettings } = sectionWithEmail ?? group ?? {};
  if (!registrationSettings?.welcomeLive) return;

  const { welcomeSubject = '', welcomeEmail = '' } = registrationSettings;
  const insertNames = (text: string) =>
    text
      .replaceAll('!{firstName}', greetingName(sender, firstName))
      .replaceAll('!{lastName}', safeName(lastName));
  const letter = { subject: insertNames(welcomeSubject), text: insertNames(markupToText(welcomeEmail)) };
  sendLetter(sender, [userAccountId], freeTextLetter, letter, { invites: true });
}

/** Tells the person who registered how to open the club in the app, and whether they have to wait first. */
export function sendRegistrationLetter(sender: Sender, { userAccountId }: Account, isWaiting: boolean): void {
  const link = `${sender.world.origin}/welcome?club=${sender.club}`;
  const letter = isWaiting ? registeredLetter : welcomeLetter;
  sendLetter(sender, [userAccountId], letter, { link }, { invites: true });
}
