import { plain } from '@app/payments/invoices/data/row-search';
import { isMailAddress } from '@common/mail-address';
import { fullName, normalisedBirthday } from '@common/members';
import type { Contact, NewContact } from '@common/wire/contacts';
import type { RegistrationOption, RegistrationQuestionType } from '@common/wire/registration';
import { hasMonthFirst, readBirthday } from './birthday';
import { withoutTags } from './question-text';

/** Why a cell can't be taken as it is; empty for a good one. */
export type CellMark = '' | 'badEmail' | 'noName' | 'badTel' | 'missingTel' | 'badDate';

/** Nobody is added without these. */
export const isUnfit = ({ cells }: Pick<ImportRow, 'cells'>): boolean =>
  cells.some(({ valid }) => valid === 'badEmail' || valid === 'noName');

export interface ImportCell {
  value: string;
  valid: CellMark;
  /** As the sheet has it, until somebody corrects it. */
  given?: string;
}

export interface ImportRow {
  id: number;
  cells: ImportCell[];
  /** Why the person was not added. */
  refusal?: string;
}

interface ClubOption {
  type: RegistrationQuestionType;
  clubRegistrationOptionId: number;
}

/** A kind of data that a column can hold. */
export interface DataChoice {
  /** Empty while nobody has said what a column holds. */
  field: string;
  /** Of a question that the club asks; other kinds have their names in the dictionary. */
  label?: string;
  clubOption?: ClubOption;
}

export interface ImportColumn extends DataChoice {
  id: number;
  /** What the sheet says above it. */
  heading: string;
}

export const DELETE = 'delete';
const NOTES = 'address.notes';

export const dataChoices: readonly DataChoice[] = [
  'fullName',
  'firstName',
  'lastName',
  'mobile',
  'email',
  'dob',
  'gender',
  'occupation',
  ...['address1', 'address2', 'address3', 'city', 'state', 'postCode', 'notes'].map(
    (name) => `address.${name}`,
  ),
  DELETE,
].map((field) => ({ field }));

/** Without capitals, accents, gaps and hyphens. */
const headings: Record<string, string[]> = {
  firstName: ['firstname', 'firstnames', 'forename', 'forenames', 'givenname', 'nombre'],
  lastName: ['lastname', 'surname', 'familyname', 'apellido', 'apellidos'],
  fullName: ['name', 'fullname', 'membername', 'playername', 'nombrecompleto', 'nombreyapellidos'],
  mobile: [
    'mobile',
    'mobilenumber',
    'mobileno',
    'mobilephone',
    'mobiletel',
    'telmobile',
    'parentmobile',
    'movil',
    'telefonomovil',
    'tlfmovil',
    'telefono',
    'tlf',
    'phone',
    'phonenumber',
    'phoneno',
    'telephone',
    'telephonenumber',
    'telephoneno',
    'tel',
    'telno',
    'cell',
    'cellphone',
  ],
  email: ['email', 'emailaddress', 'parentemail', 'correo', 'correoelectronico'],
  gender: ['sex', 'gender', 'mf', 'sexo', 'genero'],
  occupation: ['occupation', 'ocupacion', 'profesion'],
  dob: [
    'dob',
    'dateofbirth',
    'birthday',
    'birthdate',
    'born',
    'fechadenacimiento',
    'fechanacimiento',
    'fnacimiento',
    'fnac',
  ],
  'address.address1': ['address', 'addressline1', 'direccion', 'direccionlinea1'],
  'address.address2': ['addressline2', 'direccionlinea2'],
  'address.address3': ['addressline3', 'direccionlinea3'],
  'address.city': ['city', 'town', 'ciudad', 'localidad', 'poblacion'],
  'address.state': ['county', 'provincia'],
  'address.postCode': ['postcode', 'codigopostal'],
  'address.notes': ['notes', 'notas'],
};
const fieldOfHeading = new Map(
  Object.entries(headings).flatMap(([field, words]) => words.map((word) => [word, field] as const)),
);

const fieldOf = (heading = '') => fieldOfHeading.get(plain(heading).replace(/[^a-z\d]/g, '')) ?? '';

/** So far down a sheet its headings are looked for: clubs write a title above them. */
const TOP = 15;

type Cells = readonly (string | undefined)[];
/** All that the person has chosen. What only a whole column tells, such as the order of day and month, stays so while rows go. */
export type Sheet = readonly (Cells | undefined)[];

const columnIn = (sheet: Sheet, { id }: ImportColumn): string[] => sheet.map((row) => row?.[id] ?? '');

/**
 * A sheet as a table whose columns know what they hold, as far as their headings tell. Those without anything in them
 * are left out. `headingRow` names the row with the headings, and is -1 where no row looks like it.
 */
export function importTable(data: Sheet): {
  rows: ImportRow[];
  columns: ImportColumn[];
  headingRow: number;
} {
  const given = data.filter((row) => row !== undefined);
  const known = (row: Cells) => new Set(row.map(fieldOf).filter(Boolean)).size;
  const most = Math.max(0, ...given.slice(0, TOP).map(known));
  const headingRow = most > 1 ? given.findIndex((row) => known(row) === most) : -1;
  const width = given.reduce((wide, row) => Math.max(wide, row.length), 0);
  const columns: ImportColumn[] = [];
  for (let id = 0; id < width; id++) {
    if (!given.some((row) => row[id]?.trim())) continue;
    // In a column without a heading, the first that stands there is its name.
    const heading = given[headingRow]?.[id] ?? given.find((row) => id < row.length)?.[id] ?? '';
    columns.push({ id, heading, field: fieldOf(heading) });
  }
  // Where surnames have no column of their own, "Nombre" holds them, too.
  const hasSurnames = columns.some(({ field }) => field === 'lastName');
  const names = columns.find(({ heading }) => plain(heading).trim() === 'nombre');
  if (names && !hasSurnames) {
    names.field = 'fullName';
  }
  const numbers = columns.filter(({ field }) => field === 'mobile');
  const isMobile = ({ heading }: ImportColumn) => /mobile|movil|cell/.test(plain(heading));
  // Beside it, a telephone is the one at home.
  if (numbers.some(isMobile)) {
    for (const one of numbers) {
      if (!isMobile(one)) {
        one.field = '';
      }
    }
  }
  const rows = given.map((row, id) => ({
    id,
    cells: columns.map((column): ImportCell => {
      const given = row[column.id] ?? '';
      return { value: given, valid: '', given };
    }),
  }));
  return { rows, columns, headingRow };
}

/** What is wrong with the columns, as a key of the dictionary. */
export function columnFault(columns: readonly ImportColumn[]): string | undefined {
  const fields = columns.map(({ field }) => field);
  if (fields.some((field) => !field)) return 'unset';

  const single = fields.filter((field) => field !== NOTES);
  if (new Set(single).size < single.length) return 'twice';

  const has = (field: string) => fields.includes(field);
  if (has('fullName') && (has('firstName') || has('lastName'))) return 'bothNames';
  if (!has('fullName') && !(has('firstName') && has('lastName'))) return 'noName';
  return has('email') ? undefined : 'noEmail';
}

/** The rows with their cells marked, and mobile numbers as the server takes them. */
export function checkCells(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
  sheet: Sheet,
  readMobile: (text: string) => string | undefined,
  countryCode?: string,
): ImportRow[] {
  const monthFirst = columns.map(
    (column) => column.field === 'dob' && hasMonthFirst(columnIn(sheet, column), countryCode),
  );
  const check = ({ value: shown, given }: ImportCell, at: number): Omit<ImportCell, 'given'> => {
    const field = columns[at]?.field;
    const value = given ?? shown;
    if (field === 'email') return { value, valid: isMailAddress(value.trim()) ? '' : 'badEmail' };
    if (field === 'fullName' || field === 'firstName') {
      return { value, valid: value.trim() ? '' : 'noName' };
    }
    if (field === 'dob') {
      const dob = readBirthday(value, given !== undefined && monthFirst[at]);
      return { value: dob ?? value, valid: dob || !value.trim() ? '' : 'badDate' };
    }
    if (field !== 'mobile') return { value, valid: '' };

    const number = value.trim() && readMobile(value.trim());
    if (number) return { value: number, valid: '' };
    return { value, valid: value.trim() ? 'badTel' : 'missingTel' };
  };
  return rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell, at) => ({ ...cell, ...check(cell, at) })),
  }));
}

/** Rows with the e-mail address or the number of one above: a club knows a person by these. */
export function repeatedRows(rows: readonly ImportRow[], columns: readonly ImportColumn[]): Set<number> {
  const seen = new Set<string>();
  const repeated = new Set<number>();
  const keys = columns.flatMap(({ field }, at) => (['email', 'mobile'].includes(field) ? at : []));
  for (const { id, cells } of rows) {
    const known = keys
      .map((at) => cells[at])
      .flatMap((cell) => (cell?.value.trim() && !cell.valid ? cell.value.trim().toLowerCase() : []));
    if (known.some((key) => seen.has(key))) {
      repeated.add(id);
    }
    for (const key of known) {
      seen.add(key);
    }
  }
  return repeated;
}

type Known = Pick<Contact, 'firstName' | 'lastName' | 'dob'>;

/** Rows with the name of somebody who is in the club: under another address the person would be there twice. */
export function knownRows(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
  members: readonly Known[],
): Set<number> {
  const nameOf = (person: Pick<Known, 'firstName' | 'lastName'>) =>
    plain(fullName(person)).replace(/\s+/g, ' ');
  const birthdays = new Map<string, string[]>();
  for (const member of members) {
    const name = nameOf(member);
    birthdays.set(name, [...(birthdays.get(name) ?? []), normalisedBirthday(member.dob)]);
  }
  const isKnown = (row: ImportRow) => {
    const { dob, ...person } = personOf(row, columns, { sendsInvite: false, inactive: undefined });
    // A father and his son may share a name.
    return birthdays
      .get(nameOf(person))
      ?.some((known) => !known || !normalisedBirthday(dob) || known === normalisedBirthday(dob));
  };
  return new Set(rows.filter(isKnown).map(({ id }) => id));
}

const male = ['m', 'male', 'masculino', 'hombre', 'varon', 'h', 'nino', 'chico'];
const female = ['f', 'female', 'femenino', 'mujer', 'nina', 'chica'];

/**
 * However a club writes it. In Spanish "M" is a woman beside "H", and a man beside "F"; where neither stands in the
 * column, nobody can tell.
 */
function genderOf(text: string, heading: string, column: ReadonlySet<string>): string {
  const said = plain(text);
  if (said === 'm' && column.has('h')) return 'female';
  if (said === 'm' && !column.has('f') && /^(sexo|genero)/.test(plain(heading))) return 'unspecified';
  return male.includes(said) ? 'male' : female.includes(said) ? 'female' : 'unspecified';
}

/** Whom a row describes, for the invitation. */
export function personOf(
  { cells }: ImportRow,
  columns: readonly ImportColumn[],
  { sendsInvite, inactive }: { sendsInvite: boolean; inactive: boolean | undefined },
  sheet: Sheet = [],
): NewContact & { firstName: string; lastName: string } {
  const address: NonNullable<NewContact['address']> = inactive === undefined ? {} : { inactive };
  const person = {
    firstName: '',
    lastName: '',
    mobileNumber: '',
    delayInvite: !sendsInvite,
    emailUser: true,
    address,
    registrationOptionValues: [] as NonNullable<NewContact['registrationOptionValues']>,
  };
  for (const [at, column] of columns.entries()) {
    const { field, heading, clubOption } = column;
    const { value, valid } = cells[at] ?? { value: '', valid: '' };
    const text = value.trim();
    if (clubOption) {
      const { clubRegistrationOptionId } = clubOption;
      person.registrationOptionValues.push({
        clubRegistrationOptionId,
        registrationOptionValue: { ...noAnswer, textValue: value },
      });
    } else if (field === 'fullName') {
      const space = text.indexOf(' ');
      person.firstName = space < 0 ? text : text.slice(0, space);
      person.lastName = space < 0 ? '' : text.slice(space + 1).trim();
    } else if (field === 'mobile') {
      person.mobileNumber = valid ? '' : text;
    } else if (field === 'dob') {
      Object.assign(person, { dob: valid ? '' : text });
    } else if (field === 'gender') {
      const all = new Set(columnIn(sheet, column).map((other) => plain(other.trim())));
      Object.assign(person, { gender: genderOf(text, heading, all) });
    } else if (field === NOTES) {
      address.notes = `${address.notes ?? ''}${heading && `${heading}: `}${value}\n `;
    } else if (field.startsWith('address.')) {
      Object.assign(address, { [field.slice('address.'.length)]: value });
    } else {
      Object.assign(person, { [field]: text });
    }
  }
  return person;
}

const noAnswer = {
  registrationOptionValueId: -1,
  userAccountId: -1,
  registrationOptionId: -1,
  dravoVoucherId: -1,
  answered: null,
  booleanValue: null,
  intValue: null,
  doubleValue: null,
  dateValue: null,
  userValue: null,
};

/** The club's own questions that a text can answer. */
export function questionChoices(questions: readonly RegistrationOption[]): DataChoice[] {
  return questions.flatMap(({ title, description, type, tag, clubOption }) => {
    if (!clubOption || clubOption.deleted !== -1 || !clubOption.isLive) return [];
    const { ageGroup, clubRegistrationOptionId } = clubOption;
    const fits = ['ALL', 'ADULTS'].includes(ageGroup) && ['TEXT', 'LONG_TEXT'].includes(type);
    if (!fits || tag.includes('Privacy')) return [];
    return {
      field: `clubOption>>${clubRegistrationOptionId}>>${type}`,
      label: `${title || withoutTags(description)} (${ageGroup})`,
      clubOption: { type, clubRegistrationOptionId },
    };
  });
}
