import { toSearchText } from '@app/payments/invoices/data/row-search';
import { birthdayOrEmpty, dependantIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** A person on the governing body's list, and the member that was found for them. */
export interface NamesRow {
  first: string;
  last: string;
  /** The name by which the list is sorted. */
  lastName: string;
  gender: string;
  age: string;
  teams: string;
  /** The person's panels in England Hockey's membership system. */
  panels: string;
  /** The person's membership number at the governing body. */
  memNum: string;
  match?: boolean;
  member?: Contact;
  /** Whether the member is already marked. */
  ehParticipation?: boolean;
}

const ids = /\b(no|nr|num|number|n[úu]mero|id|licen[cs]e|licencia)\b/.source;
const noPhone = /(?!n[or]\.?$)(?!.*(phone|mobile|tel|contact|m[óo]vil))/.source;

/** The meaning of a column, by its heading. If several patterns fit, the first one counts. */
const headings = {
  first: [/^(first ?name|forename|given)/i, /first ?name|forename|given|^nombre( de pila)?$/i],
  last: [/^(last ?name|surname|family name|apellido)/i, /last ?name|surname|family name|^primer apellido/i],
  // For example "Name", "Player's full name" or "Child".
  whole: [
    /^((full|member|player|child|athlete|participant)\S* )*name$|^nombre (completo|y apellidos?|del)/i,
    /^(player|child|athlete|participant|member|jugador|deportista|socio)$/i,
  ],
  birthday: [/birth|\bborn\b|\bd\.?o\.?b\b|\bnac/i],
  gender: [/gender|^sex|g[ée]nero|^sexo/i],
  age: [/^age|^edad/i],
  teams: [/team|equipo/i],
  panels: [/panel/i],
  // For example "Membership No.", "GMS number", "Licence" or "ID", but not the club's own number.
  memNum: [
    new RegExp(`^${noPhone}(?=.*(member|player|licen|socio|jugador)).*${ids}`, 'i'),
    new RegExp(`^${noPhone}(?!.*(club|team|equipo)).*${ids}`, 'i'),
  ],
} as const;
type Column = keyof typeof headings;

/** Columns about somebody other than the registered person. */
const ofOthers =
  /parent|guardian|mother|father|\b(mum|dad)\b|carer|emergency|next of kin|padre|madre|tutor|emergencia/i;

const isDate = (cell: string) => /^\d{1,2}\/\d{1,2}\/\d{4}$/.test(cell);
const key = (...names: string[]) => toSearchText(names.join(' ')).replace(/\s+/g, ' ').trim();

/**
 * Finds the people of a list among the members: by their email address, or by their name if only one member has it, or
 * only one with this birthday. The columns can have any order. If a member has several rows, such as one for each
 * panel, they become one.
 */
export function namesOf(
  rows: readonly string[][],
  members: readonly Contact[],
  isMarked: (member: Contact) => boolean,
): NamesRow[] {
  const byEmail = group(members, ({ email }) => (email ? email.toLowerCase() : ''));
  const byName = group(members, ({ firstName, lastName }) => key(firstName, lastName));
  const [head = []] = rows;
  const titles = head.map((title) => (ofOthers.test(title) ? '' : title.trim()));
  const at = (column: Column) =>
    headings[column].map((one) => titles.findIndex((title) => one.test(title))).find((place) => place > -1) ??
    -1;
  const columns = Object.keys(headings) as Column[];
  const hasHead =
    !personIn({ own: head, names: head }, byEmail, byName) && columns.some((column) => at(column) > -1);
  const places = Object.fromEntries(columns.map((column) => [column, hasHead ? at(column) : -1])) as Record<
    Column,
    number
  >;
  const isApart = places.first > -1 && places.last > -1;
  if (!isApart && places.whole > -1) {
    places.first = places.whole;
  }
  const isNamed = isApart || places.whole > -1;

  const names = new Map<string, NamesRow>();
  for (const row of hasHead ? rows.slice(1) : rows) {
    if (!row.some((cell) => cell.trim())) continue;
    const cell = (column: Column) => row[places[column]]?.trim() ?? '';
    const [first, last] = nameIn(row, places, hasHead);
    const own = hasHead ? row.filter((_, place) => !ofOthers.test(head[place] ?? '')) : row;
    const person = {
      own,
      // The row may also contain the name of a parent.
      names: isNamed ? [cell('first'), cell('last')] : own,
      // There may be a middle name between the two.
      headed: key(first, last),
      birthday: hasHead ? cell('birthday') : row.find(isDate),
    };
    const member = personIn(person, byEmail, byName);
    const id = member ? `member ${member.userAccountId}` : `row ${names.size}`;
    const known = names.get(id);
    names.set(id, {
      first,
      last,
      lastName: last || first,
      gender: cell('gender'),
      age: cell('age'),
      teams: together(known?.teams, cell('teams')),
      panels: together(known?.panels, cell('panels')),
      memNum: cell('memNum') || (known?.memNum ?? ''),
      match: !!member,
      member,
      ehParticipation: !!member && isMarked(member),
    });
  }
  return sortByAttentionFirst([...names.values()]);
}

/**
 * Sorts people who need something first: those who weren't searched for yet, members who aren't marked, members who
 * are, and unknown people.
 */
export function sortByAttentionFirst(names: readonly NamesRow[]): NamesRow[] {
  const rank = ({ match, ehParticipation }: NamesRow) =>
    match === undefined ? 0 : match ? (ehParticipation ? 2 : 1) : 3;
  return [...names].sort(
    (one, other) => rank(one) - rank(other) || one.lastName.localeCompare(other.lastName),
  );
}

/** Replaces England Hockey's panels in a member's notes. */
export function withPanels(notes: string | undefined, panels: string): string {
  const others = (notes ?? '').replace(/ - GMS Panel\(s\):[^,]*,?/, '');
  // The panels end with a comma, so they can't contain one themselves.
  return panels ? `${others} - GMS Panel(s): ${panels.replaceAll(',', ';')},` : others;
}

function together(known = '', more: string): string {
  return !more || known.split('; ').includes(more) ? known : [known, more].filter(Boolean).join('; ');
}

/** Reads a name such as "Haddad, Noor", in one cell or in two. */
function nameIn(
  row: readonly string[],
  { first, last }: Record<Column, number>,
  hasHead: boolean,
): [string, string] {
  if (first > -1 && last > -1) return [row[first] ?? '', row[last] ?? ''];

  const [whole = '', next = ''] = first > -1 ? [row[first]] : last > -1 ? [row[last]] : row;
  const [surname = '', forename] = whole.split(',').map((part) => part.trim());
  if (forename) return [forename, surname];

  const [name = '', ...others] = whole.split(/\s+/);
  return others.length || hasHead ? [name, others.join(' ')] : [name, next];
}

type Groups = ReadonlyMap<string, Contact[]>;

/** What a row of the list says about one person. */
interface Described {
  own: readonly string[];
  names: readonly string[];
  headed?: string;
  birthday?: string;
}

function personIn(
  { own, names, headed = '', birthday = '' }: Described,
  byEmail: Groups,
  byName: Groups,
): Contact | undefined {
  const mailed = own.flatMap((cell) => (cell.includes('@') ? (byEmail.get(cell.toLowerCase()) ?? []) : []));
  const named = names.flatMap((cell, at) => {
    const next = names[at + 1] ?? '';
    // "Haddad, Noor" and "Haddad | Noor" are as common as the first name before the last name.
    const ways = [key(cell), key(cell, next), key(next, cell), key(...cell.split(',').reverse())];
    return ways.flatMap((name) => (name && byName.get(name)) || []);
  });
  const people = [...new Set([...named, ...(byName.get(headed) ?? [])])];
  const isBornThen = ({ dob }: Contact) =>
    !isDate(birthday) || !birthdayOrEmpty(dob) || sameDay(birthdayOrEmpty(dob), birthday);
  const sameName = people.filter(isBornThen);
  // Several people in a family may share an email address, so the name decides.
  const both = mailed.find((member) => people.includes(member));
  if (both) return both;
  if (sameName.length === 1) return sameName[0];

  const [alone, ...more] = people.length ? [] : mailed;
  if (!alone || more.length || !isBornThen(alone)) return undefined;

  // The address may belong to a parent. But a child never has the same birthday as the parent.
  const name = toSearchText(alone.firstName);
  const isParent = dependantIdsOf(alone, alone.addressBookId).length > 0;
  if (isParent && isDate(birthday) && birthdayOrEmpty(alone.dob)) return alone;

  const words = names
    .filter((cell) => !cell.includes('@'))
    .flatMap((cell) => toSearchText(cell).split(/[\s,]+/));
  return !words.length || words.some((word) => (isParent ? word === name : word.startsWith(name.charAt(0))))
    ? alone
    : undefined;
}

const sameDay = (one: string, other: string) =>
  one.split('/').map(Number).join() === other.split('/').map(Number).join();

function group(members: readonly Contact[], by: (member: Contact) => string): Groups {
  const groups = new Map<string, Contact[]>();
  for (const member of members) {
    const name = by(member);
    if (name) {
      groups.set(name, [...(groups.get(name) ?? []), member]);
    }
  }
  return groups;
}
