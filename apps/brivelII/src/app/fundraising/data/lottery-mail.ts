import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl } from '@app/platform/data/urls';
import { toHexColour } from '@common/colours';
import { markupToText } from '@common/markup-text';
import { ageOf, isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** What a template's placeholders stand for. */
export type Fields = Record<string, string>;

export function isValidEmail(address: string): boolean {
  return /^[\p{L}\d_.+-]+@([\p{L}\d-]+\.)+[\p{L}\d]{2,}$/u.test(address);
}

const getsMail = (member: Contact) =>
  !isDeletedMember(member) && !isWaiting(member) && (member.address.stopBrivelMailTimestamp ?? -1) === -1;

/** Adults whom the club may write to. */
export function recipients(members: readonly Contact[]): Contact[] {
  return members.filter((member) => {
    const age = ageOf(member.dob);
    return age !== 'Unknown' && age > 17 && isValidEmail(member.email) && getsMail(member);
  });
}

/** Their ids and those of their guardians, each once. Who wants no mail gets none as a guardian, either. */
export function withGuardians(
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
    return !guardian || getsMail(guardian);
  });
  return [...new Set([...chosen.map(({ userAccountId }) => userAccountId), ...reached])];
}

/** Puts in texts as texts. Of an address only a web address stays, of a colour only a real one. */
export function merge(template: string, fields: Fields): string {
  return Object.entries(fields).reduce(
    (page, [placeholder, value]) => page.replaceAll(placeholder, () => escapeMarkup(value)),
    template,
  );
}

export function webAddress(address = ''): string {
  const found = address ? toExternalUrl(address) : undefined;
  return /^https?:/.test(found ?? '') ? (found ?? '') : '';
}

export function colour(text = '', otherwise = '#14503f'): string {
  const found = toHexColour(text);
  return /^#[\da-f]{6}$/.test(found) ? found : otherwise;
}

/** From the start of the page while it has no body. */
export function bodyOf(page: string): string {
  const end = page.indexOf('</body>');
  return page.slice(Math.max(0, page.indexOf('<body ')), end < 0 ? undefined : end + '</body>'.length);
}

/** The same for who reads no markup. */
export function prepText(page: string): string {
  return markupToText(page.replace(/<(style|script|title)\b[^>]*>[^]*?<\/\1\s*>/gi, ''));
}
