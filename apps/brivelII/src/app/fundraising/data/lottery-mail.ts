import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl } from '@app/platform/data/urls';
import { toHexColour } from '@common/colours';
import { markupToText } from '@common/markup-text';
import { ageOf, isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { ADULT_AGE } from './lottery';

/** The placeholders of a template with their values. */
export type TemplateValues = Record<string, string>;

export function isValidEmail(address: string): boolean {
  return /^[\p{L}\d_.+-]+@([\p{L}\d-]+\.)+[\p{L}\d]{2,}$/u.test(address);
}

function acceptsEmails(member: Contact): boolean {
  const stoppedEmailsAt = member.address.stopBrivelMailTimestamp ?? -1;
  const hasStoppedEmails = stoppedEmailsAt !== -1;
  return !hasStoppedEmails && !isDeletedMember(member) && !isWaiting(member);
}

/** Returns the adults who have a valid email address and accept emails. */
export function findLotteryEmailRecipients(members: readonly Contact[]): Contact[] {
  return members.filter((member) => {
    const age = ageOf(member.dob);
    const isAdult = age !== 'Unknown' && age >= ADULT_AGE;
    return isAdult && isValidEmail(member.email) && acceptsEmails(member);
  });
}

/** Returns the ids of the recipients and of their guardians, without guardians who don't want any emails. */
export function idsWithGuardians(
  recipients: readonly Contact[],
  members: readonly Contact[],
  addressBookId: number,
): number[] {
  const membersById = new Map(members.map((member) => [member.userAccountId, member]));
  const canWriteToGuardian = (guardianId: number) => {
    const guardian = membersById.get(guardianId);
    return !guardian || acceptsEmails(guardian);
  };
  const recipientIds = recipients.map(({ userAccountId }) => userAccountId);
  const guardianIds = recipients.flatMap((recipient) => guardianIdsOf(recipient, addressBookId));
  return [...new Set([...recipientIds, ...guardianIds.filter(canWriteToGuardian)])];
}

function guardianIdsOf({ guardians }: Contact, addressBookId: number): number[] {
  const relations = Object.entries(guardians?.[addressBookId] ?? {});
  const guardianRelations = relations.filter(([, relation]) => relation?.guardian);
  return guardianRelations.map(([userAccountId]) => Number(userAccountId));
}

/** Replaces the placeholders of a template. The values are escaped, so they can't add any HTML. */
export function fillTemplate(template: string, values: TemplateValues): string {
  let page = template;
  for (const [placeholder, value] of Object.entries(values)) {
    // With a function, characters such as "$&" in the value have no special meaning.
    page = page.replaceAll(placeholder, () => escapeMarkup(value));
  }
  return page;
}

/** Returns the complete address of a web page, or an empty text if it isn't one. */
export function webAddress(address = ''): string {
  if (!address) return '';
  const url = toExternalUrl(address) ?? '';
  const isWebPage = /^https?:/.test(url);
  return isWebPage ? url : '';
}

const DEFAULT_COLOUR = '#14503f';

/** Returns a colour such as "#14503f". Emails only support this form. */
export function hexColourOrDefault(colour = ''): string {
  const hexColour = toHexColour(colour);
  const isHexColour = /^#[\da-f]{6}$/.test(hexColour);
  return isHexColour ? hexColour : DEFAULT_COLOUR;
}

/** Returns the body of a page, or the whole text if it has none. */
export function extractBody(page: string): string {
  const endTag = '</body>';
  const start = Math.max(0, page.indexOf('<body '));
  const endTagIndex = page.indexOf(endTag);
  const end = endTagIndex === -1 ? page.length : endTagIndex + endTag.length;
  return page.slice(start, end);
}

/** Converts a page to plain text, for emails without HTML. */
export function prepText(page: string): string {
  return markupToText(page.replace(/<(style|script|title)\b[^>]*>[^]*?<\/\1\s*>/gi, ''));
}
