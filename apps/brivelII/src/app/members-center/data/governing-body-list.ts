import { plain } from '@app/payments/invoices/data/row-search';
import type { Contact } from '@common/wire/contacts';

/** A member whom the governing body's list names, with their number there. */
export interface Registration {
  member: Contact;
  number: string;
}

/** "Membership No.", "GMS number", "Licence", "ID" */
const numberHeading = /\b(no|nr|num|number|n[úu]mero|id|licen[cs]e|licencia)\b/i;
const isDate = (cell: string) => /^\d{1,2}\/\d{1,2}\/\d{4}$/.test(cell);
const key = (...names: string[]) => plain(names.join(' ')).replace(/\s+/g, ' ').trim();

/**
 * Finds the rows of a list among the members: by e-mail address, or by their name where only one has it, or one of that
 * birthday. The columns may stand in any order.
 */
export function matchRegistrations(
  rows: readonly string[][],
  members: readonly Contact[],
): { found: Registration[]; unknown: string[][] } {
  const byEmail = group(members, ({ email }) => (email ? email.toLowerCase() : ''));
  const byName = group(members, ({ firstName, lastName }) => key(firstName, lastName));
  const [head = []] = rows;
  const hasHead = !personIn(head, byEmail, byName);
  const at = hasHead ? head.findIndex((cell) => numberHeading.test(cell)) : -1;
  const found = new Map<number, Registration>();
  const unknown: string[][] = [];
  for (const row of hasHead ? rows.slice(1) : rows) {
    const member = personIn(row, byEmail, byName);
    if (member) found.set(member.userAccountId, { member, number: row[at] ?? '' });
    else unknown.push(row);
  }
  return { found: [...found.values()], unknown };
}

type Groups = ReadonlyMap<string, Contact[]>;

function personIn(row: readonly string[], byEmail: Groups, byName: Groups): Contact | undefined {
  const mailed = row.flatMap((cell) => (cell.includes('@') ? (byEmail.get(cell.toLowerCase()) ?? []) : []));
  const named = row.flatMap((cell, at) => {
    const next = row[at + 1] ?? '';
    // "Haddad, Noor" and "Haddad | Noor" are as common as the other way round.
    const names = [key(cell), key(cell, next), key(next, cell), key(...cell.split(',').reverse())];
    return names.flatMap((name) => (name && byName.get(name)) || []);
  });
  const people = [...new Set(named)];
  const birthday = row.find(isDate);
  const sameName = people.filter(({ dob }) => !birthday || !dob || sameDay(dob, birthday));
  // A family may share one address.
  const both = mailed.find((member) => people.includes(member));
  if (both) return both;
  if (sameName.length === 1) return sameName[0];
  return mailed.length === 1 && !people.length ? mailed[0] : undefined;
}

const sameDay = (one: string, other: string) =>
  one.split('/').map(Number).join() === other.split('/').map(Number).join();

function group(members: readonly Contact[], by: (member: Contact) => string): Groups {
  const groups = new Map<string, Contact[]>();
  for (const member of members) {
    const name = by(member);
    if (name) groups.set(name, [...(groups.get(name) ?? []), member]);
  }
  return groups;
}
