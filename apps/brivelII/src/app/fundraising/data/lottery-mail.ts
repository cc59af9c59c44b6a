import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl } from '@app/platform/data/urls';
import { toHexColour } from '@common/colours';
import { markupToText } from '@common/markup-text';
import { ageOf, isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** The placeholders of a template with their values. */
export type TemplateValues = Record<string, string>;

export function isValidEmail(address: string): boolean {
  return /^[\p{L}\d_.+-]+@([\p{L}\d-]+\.)+[\p{L}\d]{2,}$/u.test(address);
}

const acceptsEmails = (member: Contact) =>
  !isDeletedMember(member) && !isWaiting(member) && (member.address.stopBrivelMailTimestamp ?? -1) === -1;

/** Returns the adults who have a valid email address and accept emails. */
export function findLotteryEmailRecipients(members: readonly Contact[]): Contact[] {
  return members.filter((member) => {
    const age = ageOf(member.dob);
    return age !== 'Unknown' && age > 17 && isValidEmail(member.email) && acceptsEmails(member);
  });
}

/**
 * Returns the ids of the members and their guardians, without duplicates. Guardians who don't want any emails are left
 * out.
 */
export function idsWithGuardians(
  chosen: readonly Contact[],
  members: readonly Contact[],
  addressBookId: number,
): number[] {
  const known = new Map(members.map((member) => [member.userAccountId, member]));
  const guardians = chosen.flatMap(({ guardians: all }) =>
    Object.entries(all?.[addressBookId] ?? {}).flatMap(([id, relation]) =>
      relation?.guardian ? Number(id) : [],
    ),
  );
  const reached = guardians.filter((id) => {
    const guardian = known.get(id);
    return !guardian || acceptsEmails(guardian);
  });
  return [...new Set([...chosen.map(({ userAccountId }) => userAccountId), ...reached])];
}

/** Replaces the placeholders of a template. The values are escaped, so they can't add any HTML. */
export function fillTemplate(template: string, fields: TemplateValues): string {
  return Object.entries(fields).reduce(
    (page, [placeholder, value]) => page.replaceAll(placeholder, () => escapeMarkup(value)),
    template,
  );
}

export function webAddress(address = ''): string {
  const found = address ? toExternalUrl(address) : undefined;
  return /^https?:/.test(found ?? '') ? (found ?? '') : '';
}

export function hexColourOr(text = '', otherwise = '#14503f'): string {
  const found = toHexColour(text);
  return /^#[\da-f]{6}$/.test(found) ? found : otherwise;
}

/** Returns the body of a page, or the whole text if it has none. */
export function extractBody(page: string): string {
  const end = page.indexOf('</body>');
  return page.slice(Math.max(0, page.indexOf('<body ')), end < 0 ? undefined : end + '</body>'.length);
}

/** Converts a page to plain text, for emails without HTML. */
export function prepText(page: string): string {
  return markupToText(page.replace(/<(style|script|title)\b[^>]*>[^]*?<\/\1\s*>/gi, ''));
}
