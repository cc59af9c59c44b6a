import { toSearchText } from '@app/payments/invoices/data/row-search';
import { isMailAddress } from '@common/mail-address';
import { fullName, normalisedBirthday } from '@common/members';
import type { Contact, NewContact } from '@common/wire/contacts';
import type { RegistrationOption, RegistrationQuestionType } from '@common/wire/registration';
import { areDatesMonthFirst, parseBirthday } from './birthday';
import { markupToLine } from './question-text';

/** What is wrong with the value of a cell. Empty if the value is valid. */
export type CellProblem = '' | 'badEmail' | 'noName' | 'badTel' | 'missingTel' | 'badDate';

/** Whether a row has no valid name or email address, so that the person can't be added. */
export const lacksNameOrEmail = ({ cells }: Pick<ImportRow, 'cells'>): boolean =>
  cells.some(({ valid }) => valid === 'badEmail' || valid === 'noName');

export interface ImportCell {
  value: string;
  valid: CellProblem;
  /** The text from the spreadsheet. It is removed when somebody corrects the cell. */
  originalText?: string;
}

export interface ImportRow {
  id: number;
  cells: ImportCell[];
  /** Why the person in this row couldn't be added to the club. */
  refusal?: string;
}

interface ClubOption {
  type: RegistrationQuestionType;
  clubRegistrationOptionId: number;
}

/** The kind of data that a column contains. */
export interface ColumnType {
  /** The field of the member to which the column belongs, such as "email". Empty if this isn't known yet. */
  field: string;
  /**
   * The text of the question, if the column contains answers to one of the club's questions. Other columns have
   * translated names.
   */
  label?: string;
  clubOption?: ClubOption;
}

export interface ImportColumn extends ColumnType {
  id: number;
  /** The column's heading in the spreadsheet. */
  heading: string;
}

export const DELETE_COLUMN = 'delete';
const NOTES_FIELD = 'address.notes';

export const dataChoices: readonly ColumnType[] = [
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
  DELETE_COLUMN,
].map((field) => ({ field }));

/** The usual headings for each field, in lower case and without accents, spaces and hyphens. */
const knownHeadings: Record<string, string[]> = {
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
const fieldsByHeading = new Map(
  Object.entries(knownHeadings).flatMap(([field, words]) => words.map((word) => [word, field] as const)),
);

const recogniseField = (heading = '') =>
  fieldsByHeading.get(toSearchText(heading).replace(/[^a-z\d]/g, '')) ?? '';

/** The row with the headings must be among the first rows of the spreadsheet. There may be a title above it. */
const HEADING_SEARCH_ROWS = 15;

type SheetRow = readonly (string | undefined)[];
/**
 * The rows of the original spreadsheet. They stay complete when rows are removed from the table, because the order of
 * day and month can only be recognised in a whole column.
 */
export type SheetRows = readonly (SheetRow | undefined)[];

const columnTexts = (sheet: SheetRows, { id }: ImportColumn): string[] => sheet.map((row) => row?.[id] ?? '');

/**
 * Converts a spreadsheet to a table, and recognises the kind of data in each column by its heading. Empty columns are
 * removed. `headingRow` is the index of the row with the headings, or -1 if there is none.
 */
export function createImportTable(data: SheetRows): {
  rows: ImportRow[];
  columns: ImportColumn[];
  headingRow: number;
} {
  const given = data.filter((row) => row !== undefined);
  const known = (row: SheetRow) => new Set(row.map(recogniseField).filter(Boolean)).size;
  const most = Math.max(0, ...given.slice(0, HEADING_SEARCH_ROWS).map(known));
  const headingRow = most > 1 ? given.findIndex((row) => known(row) === most) : -1;
  const width = given.reduce((wide, row) => Math.max(wide, row.length), 0);
  const columns: ImportColumn[] = [];
  for (let id = 0; id < width; id++) {
    if (!given.some((row) => row[id]?.trim())) continue;
    // If the column has no heading, its first cell is used as its name.
    const heading = given[headingRow]?.[id] ?? given.find((row) => id < row.length)?.[id] ?? '';
    columns.push({ id, heading, field: recogniseField(heading) });
  }
  // "Nombre" usually means the first name. If there is no column for last names, it contains the full name.
  const hasSurnames = columns.some(({ field }) => field === 'lastName');
  const names = columns.find(({ heading }) => toSearchText(heading).trim() === 'nombre');
  if (names && !hasSurnames) {
    names.field = 'fullName';
  }
  const numbers = columns.filter(({ field }) => field === 'mobile');
  const isMobile = ({ heading }: ImportColumn) => /mobile|movil|cell/.test(toSearchText(heading));
  // If one column is clearly for mobile numbers, the other phone numbers must be landlines. These aren't imported.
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
      return { value: given, valid: '', originalText: given };
    }),
  }));
  return { rows, columns, headingRow };
}

/** Finds a problem with the columns, such as "noEmail". This is a part of a translation key. */
export function findColumnProblem(columns: readonly ImportColumn[]): string | undefined {
  const fields = columns.map(({ field }) => field);
  if (fields.some((field) => !field)) return 'unset';

  const single = fields.filter((field) => field !== NOTES_FIELD);
  if (new Set(single).size < single.length) return 'twice';

  const has = (field: string) => fields.includes(field);
  if (has('fullName') && (has('firstName') || has('lastName'))) return 'bothNames';
  if (!has('fullName') && !(has('firstName') && has('lastName'))) return 'noName';
  return has('email') ? undefined : 'noEmail';
}

/** Marks invalid cells, and converts mobile numbers to the form that the server expects. */
export function checkCells(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
  sheet: SheetRows,
  readMobile: (text: string) => string | undefined,
  countryCode?: string,
): ImportRow[] {
  const monthFirst = columns.map(
    (column) => column.field === 'dob' && areDatesMonthFirst(columnTexts(sheet, column), countryCode),
  );
  const check = ({ value: shown, originalText }: ImportCell, at: number): Omit<ImportCell, 'given'> => {
    const field = columns[at]?.field;
    const value = originalText ?? shown;
    if (field === 'email') return { value, valid: isMailAddress(value.trim()) ? '' : 'badEmail' };
    if (field === 'fullName' || field === 'firstName') {
      return { value, valid: value.trim() ? '' : 'noName' };
    }
    if (field === 'dob') {
      const dob = parseBirthday(value, originalText !== undefined && monthFirst[at]);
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

/**
 * Finds rows with the same email address or phone number as an earlier row, and returns their ids. The club recognises
 * people by their email address and phone number.
 */
export function findRepeatedRowIds(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
): Set<number> {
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

type ExistingMember = Pick<Contact, 'firstName' | 'lastName' | 'dob'>;

/**
 * Finds rows with the name of an existing member, and returns their ids. With another email address, this member would
 * be added a second time.
 */
export function findExistingMemberRowIds(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
  members: readonly ExistingMember[],
): Set<number> {
  const nameOf = (person: Pick<ExistingMember, 'firstName' | 'lastName'>) =>
    toSearchText(fullName(person)).replace(/\s+/g, ' ');
  const birthdays = new Map<string, string[]>();
  for (const member of members) {
    const name = nameOf(member);
    birthdays.set(name, [...(birthdays.get(name) ?? []), normalisedBirthday(member.dob)]);
  }
  const isKnown = (row: ImportRow) => {
    const { dob, ...person } = toNewContact(row, columns, { sendsInvite: false, inactive: undefined });
    // A father and son can have the same name, so the birthday is compared, too.
    return birthdays
      .get(nameOf(person))
      ?.some((known) => !known || !normalisedBirthday(dob) || known === normalisedBirthday(dob));
  };
  return new Set(rows.filter(isKnown).map(({ id }) => id));
}

const maleWords = ['m', 'male', 'masculino', 'hombre', 'varon', 'h', 'nino', 'chico'];
const femaleWords = ['f', 'female', 'femenino', 'mujer', 'nina', 'chica'];

/**
 * Reads the gender in the different ways in which clubs write it. In Spanish, "M" can mean "mujer" (female) or
 * "masculino" (male). If the column also contains "H" for "hombre", it means female. If the column contains "F" for
 * "femenino", it means male. Otherwise the gender stays unspecified.
 */
function readGender(text: string, heading: string, column: ReadonlySet<string>): string {
  const said = toSearchText(text);
  if (said === 'm' && column.has('h')) return 'female';
  if (said === 'm' && !column.has('f') && /^(sexo|genero)/.test(toSearchText(heading))) return 'unspecified';
  return maleWords.includes(said) ? 'male' : femaleWords.includes(said) ? 'female' : 'unspecified';
}

/** Converts a row to the data for an invitation. */
export function toNewContact(
  { cells }: ImportRow,
  columns: readonly ImportColumn[],
  { sendsInvite, inactive }: { sendsInvite: boolean; inactive: boolean | undefined },
  sheet: SheetRows = [],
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
        registrationOptionValue: { ...emptyAnswer, textValue: value },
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
      const all = new Set(columnTexts(sheet, column).map((other) => toSearchText(other.trim())));
      Object.assign(person, { gender: readGender(text, heading, all) });
    } else if (field === NOTES_FIELD) {
      address.notes = `${address.notes ?? ''}${heading && `${heading}: `}${value}\n `;
    } else if (field.startsWith('address.')) {
      Object.assign(address, { [field.slice('address.'.length)]: value });
    } else {
      Object.assign(person, { [field]: text });
    }
  }
  return person;
}

const emptyAnswer = {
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

/** Creates column types for the club's questions that are answered with a text. */
export function questionColumnTypes(questions: readonly RegistrationOption[]): ColumnType[] {
  return questions.flatMap(({ title, description, type, tag, clubOption }) => {
    if (!clubOption || clubOption.deleted !== -1 || !clubOption.isLive) return [];
    const { ageGroup, clubRegistrationOptionId } = clubOption;
    const fits = ['ALL', 'ADULTS'].includes(ageGroup) && ['TEXT', 'LONG_TEXT'].includes(type);
    if (!fits || tag.includes('Privacy')) return [];
    return {
      field: `clubOption>>${clubRegistrationOptionId}>>${type}`,
      label: `${title || markupToLine(description)} (${ageGroup})`,
      clubOption: { type, clubRegistrationOptionId },
    };
  });
}
