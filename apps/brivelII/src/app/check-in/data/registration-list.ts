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
  /** Whether the member is already marked as registered with the governing body. */
  ehParticipation?: boolean;
}

/** Words for a number in the title of a column, such as "Membership No." */
const NUMBER_WORDS = /\b(no|nr|num|number|n[úu]mero|id|licen[cs]e|licencia)\b/.source;
/** Excludes titles such as "Mobile number". */
const NOT_PHONE = /(?!n[or]\.?$)(?!.*(phone|mobile|tel|contact|m[óo]vil))/.source;

/** Recognises the columns by their titles. If several patterns fit, the first one counts. */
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
    new RegExp(`^${NOT_PHONE}(?=.*(member|player|licen|socio|jugador)).*${NUMBER_WORDS}`, 'i'),
    new RegExp(`^${NOT_PHONE}(?!.*(club|team|equipo)).*${NUMBER_WORDS}`, 'i'),
  ],
} as const;
type Column = keyof typeof headings;

/** Recognises the titles of columns about somebody else, such as a parent. */
const OTHER_PERSON =
  /parent|guardian|mother|father|\b(mum|dad)\b|carer|emergency|next of kin|padre|madre|tutor|emergencia/i;

/** The index of each column, or -1 if the list doesn't have it. */
type ColumnIndexes = Record<Column, number>;

/** A list of people from a spreadsheet. */
interface PeopleList {
  /** The titles of the columns. Empty if the list begins with a person. */
  heading: readonly string[];
  columns: ColumnIndexes;
}

const isDate = (cell: string) => /^\d{1,2}\/\d{1,2}\/\d{4}$/.test(cell);
/** A name without accents and capital letters, to compare names. */
const comparableName = (...names: string[]) => toSearchText(names.join(' ')).replace(/\s+/g, ' ').trim();

/**
 * Finds the people of a list among the members, by their email address, name and birthday. The columns can have any
 * order. Several rows about one member, such as one for each panel, become one.
 */
export function findMembersOnList(
  rows: readonly string[][],
  members: readonly Contact[],
  isMarked: (member: Contact) => boolean,
): NamesRow[] {
  const directory: MemberDirectory = {
    byEmail: groupMembers(members, ({ email }) => (email ? email.toLowerCase() : '')),
    byName: groupMembers(members, ({ firstName, lastName }) => comparableName(firstName, lastName)),
  };
  const list = readHeading(rows[0] ?? [], directory);
  const hasHeading = list.heading.length > 0;
  const people = new Map<string, NamesRow>();
  for (const row of hasHeading ? rows.slice(1) : rows) {
    const isEmpty = !row.some((cell) => cell.trim());
    if (isEmpty) continue;

    const member = findMember(describePerson(row, list), directory);
    const personKey = member ? `member ${member.userAccountId}` : `row ${people.size}`;
    const person = readPerson(row, list, people.get(personKey));
    people.set(personKey, {
      ...person,
      match: !!member,
      member,
      ehParticipation: !!member && isMarked(member),
    });
  }
  return sortByAttentionFirst([...people.values()]);
}

/** Finds the columns by their titles. If the first row contains a member, the list has no titles. */
function readHeading(firstRow: readonly string[], directory: MemberDirectory): PeopleList {
  const isMember = !!findMember({ ownCells: firstRow, names: firstRow }, directory);
  const hasTitles = Object.values(findColumns(firstRow)).some((index) => index > -1);
  const heading = hasTitles && !isMember ? firstRow : [];
  return { heading, columns: findColumns(heading) };
}

function findColumns(heading: readonly string[]): ColumnIndexes {
  const titles = heading.map((title) => (OTHER_PERSON.test(title) ? '' : title.trim()));
  const findColumn = (column: Column) => {
    const indexes = headings[column].map((pattern) => titles.findIndex((title) => pattern.test(title)));
    return indexes.find((index) => index > -1) ?? -1;
  };
  const names = Object.keys(headings) as Column[];
  const columns = Object.fromEntries(names.map((name) => [name, findColumn(name)])) as ColumnIndexes;
  const hasSeparateNames = columns.first > -1 && columns.last > -1;
  if (!hasSeparateNames && columns.whole > -1) {
    columns.first = columns.whole;
  }
  return columns;
}

/** Reads the details of a person. `previousRow` is another row about the same member. */
function readPerson(row: readonly string[], list: PeopleList, previousRow?: NamesRow): NamesRow {
  const cell = (column: Column) => row[list.columns[column]]?.trim() ?? '';
  const [first, last] = readName(row, list);
  return {
    first,
    last,
    lastName: last || first,
    gender: cell('gender'),
    age: cell('age'),
    teams: joinValues(previousRow?.teams, cell('teams')),
    panels: joinValues(previousRow?.panels, cell('panels')),
    memNum: cell('memNum') || (previousRow?.memNum ?? ''),
  };
}

/** Collects what can identify a person. The row may also contain the name and the email address of a parent. */
function describePerson(row: readonly string[], list: PeopleList): PersonDescription {
  const { heading, columns } = list;
  const cell = (column: Column) => row[columns[column]]?.trim() ?? '';
  const ownCells = row.filter((_, index) => !OTHER_PERSON.test(heading[index] ?? ''));
  const hasNameColumns = columns.whole > -1 || (columns.first > -1 && columns.last > -1);
  return {
    ownCells,
    names: hasNameColumns ? [cell('first'), cell('last')] : ownCells,
    // There may be a column for a middle name between the first and the last name.
    nameByHeading: comparableName(...readName(row, list)),
    birthday: heading.length ? cell('birthday') : row.find(isDate),
  };
}

/**
 * Sorts the people by what is left to do: first those who weren't searched for yet, then members who aren't marked.
 * Marked members and unknown people come last.
 */
export function sortByAttentionFirst(names: readonly NamesRow[]): NamesRow[] {
  const rank = ({ match, ehParticipation }: NamesRow) => {
    if (match === undefined) return 0;
    if (!match) return 3;
    return ehParticipation ? 2 : 1;
  };
  return [...names].sort(
    (row, other) => rank(row) - rank(other) || row.lastName.localeCompare(other.lastName),
  );
}

/** Replaces England Hockey's panels in a member's notes. */
export function replacePanels(notes: string | undefined, panels: string): string {
  const otherNotes = (notes ?? '').replace(/ - GMS Panel\(s\):[^,]*,?/, '');
  if (!panels) return otherNotes;

  // The panels end with a comma, so they can't contain one themselves.
  const panelsWithoutCommas = panels.replaceAll(',', ';');
  return `${otherNotes} - GMS Panel(s): ${panelsWithoutCommas},`;
}

/** Adds a value to a text such as "Under 12; Under 14", unless the text already contains it. */
function joinValues(joinedValues = '', newValue: string): string {
  const values = joinedValues.split('; ').filter(Boolean);
  return !newValue || values.includes(newValue) ? joinedValues : [...values, newValue].join('; ');
}

/** Reads the first and the last name. They can be in one cell, such as "Haddad, Noor", or in two. */
function readName(row: readonly string[], { heading, columns }: PeopleList): [string, string] {
  const { first, last } = columns;
  if (first > -1 && last > -1) return [row[first] ?? '', row[last] ?? ''];

  const nameIndex = Math.max(first, last);
  const [wholeName = '', nextCell = ''] = nameIndex > -1 ? [row[nameIndex]] : row;
  const [lastName = '', firstName] = wholeName.split(',').map((part) => part.trim());
  if (firstName) return [firstName, lastName];

  const [firstWord = '', ...otherWords] = wholeName.split(/\s+/);
  const isWholeName = otherWords.length > 0 || heading.length > 0;
  return isWholeName ? [firstWord, otherWords.join(' ')] : [firstWord, nextCell];
}

type MembersByKey = ReadonlyMap<string, Contact[]>;

interface MemberDirectory {
  byEmail: MembersByKey;
  byName: MembersByKey;
}

/** What a row of the list says about one person. */
interface PersonDescription {
  /** The cells that aren't about a parent or somebody else. */
  ownCells: readonly string[];
  /** The cells that can contain the person's name. */
  names: readonly string[];
  /** The name according to the titles of the columns. */
  nameByHeading?: string;
  birthday?: string;
}

function findMember(person: PersonDescription, directory: MemberDirectory): Contact | undefined {
  const membersWithEmail = findByEmail(person, directory.byEmail);
  const membersWithName = findByName(person, directory.byName);
  // Several people in a family may share an email address, so the name decides.
  const memberWithBoth = membersWithEmail.find((member) => membersWithName.includes(member));
  if (memberWithBoth) return memberWithBoth;

  const membersWithBirthday = membersWithName.filter((member) => canHaveBirthday(member, person.birthday));
  if (membersWithBirthday.length === 1) return membersWithBirthday[0];

  const [member, ...otherMembers] = membersWithEmail;
  const isOnlyMatch = !membersWithName.length && !otherMembers.length;
  return member && isOnlyMatch && isEmailOwner(member, person) ? member : undefined;
}

function findByEmail({ ownCells }: PersonDescription, membersByEmail: MembersByKey): Contact[] {
  const addresses = ownCells.filter((cell) => cell.includes('@'));
  return addresses.flatMap((address) => membersByEmail.get(address.toLowerCase()) ?? []);
}

function findByName(
  { names, nameByHeading = '' }: PersonDescription,
  membersByName: MembersByKey,
): Contact[] {
  const possibleNames = names.flatMap((cell, index) => {
    const nextCell = names[index + 1] ?? '';
    // "Haddad, Noor" and "Haddad | Noor" are as common as the first name before the last name.
    return [
      comparableName(cell),
      comparableName(cell, nextCell),
      comparableName(nextCell, cell),
      comparableName(...cell.split(',').reverse()),
    ];
  });
  const members = [...possibleNames, nameByHeading].flatMap((name) => membersByName.get(name) ?? []);
  return [...new Set(members)];
}

/** Returns false only if the list and the club have different birthdays for this member. */
function canHaveBirthday({ dob }: Contact, birthday = ''): boolean {
  const knownBirthday = birthdayOrEmpty(dob);
  return !isDate(birthday) || !knownBirthday || isSameDay(knownBirthday, birthday);
}

/** Whether a person without the name of a member is the one who has this email address, and not their child. */
function isEmailOwner(member: Contact, { names, birthday = '' }: PersonDescription): boolean {
  if (!canHaveBirthday(member, birthday)) return false;

  const isParent = dependantIdsOf(member, member.addressBookId).length > 0;
  const hasSameBirthday = isDate(birthday) && !!birthdayOrEmpty(member.dob);
  // A child never has the same birthday as the parent.
  if (isParent && hasSameBirthday) return true;

  const firstName = toSearchText(member.firstName);
  const nameCells = names.filter((cell) => !cell.includes('@'));
  const words = nameCells.flatMap((cell) => toSearchText(cell).split(/[\s,]+/));
  if (!words.length) return true;
  return words.some((word) => (isParent ? word === firstName : word.startsWith(firstName.charAt(0))));
}

/** Compares dates such as "3/4/2012" and "03/04/2012". */
function isSameDay(date: string, other: string): boolean {
  const withoutZeros = (text: string) => text.split('/').map(Number).join();
  return withoutZeros(date) === withoutZeros(other);
}

/** Groups the members by a text, such as their name. Members without this text are left out. */
function groupMembers(members: readonly Contact[], keyOf: (member: Contact) => string): MembersByKey {
  const groups = new Map<string, Contact[]>();
  for (const member of members) {
    const key = keyOf(member);
    if (key) {
      groups.set(key, [...(groups.get(key) ?? []), member]);
    }
  }
  return groups;
}
