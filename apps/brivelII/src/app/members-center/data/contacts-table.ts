import { toSearchText } from '@app/payments/invoices/data/row-search';
import { isMailAddress } from '@common/mail-address';
import { fullName, normalisedBirthday } from '@common/members';
import type { Contact, NewContact } from '@common/wire/contacts';
import type { RegistrationOption, RegistrationQuestionType } from '@common/wire/registration';
import { areDatesMonthFirst, parseBirthday } from './birthday';
import { markupToLine } from './question-text';

/** What is wrong with the value of a cell. Empty if the value is valid. */
export type CellProblem = '' | 'badEmail' | 'noName' | 'badTel' | 'missingTel' | 'badDate';
const NO_PROBLEM = '';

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

/** Fields with this prefix belong to the address of the new member. */
const ADDRESS_PREFIX = 'address.';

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
  const sheetRows = data.filter((row) => row !== undefined);
  const headingRow = findHeadingRow(sheetRows);
  const columns = createColumns(sheetRows, headingRow);
  recogniseSpanishFullNames(columns);
  ignoreLandlines(columns);

  const rows = sheetRows.map((row, id) => ({
    id,
    cells: columns.map((column): ImportCell => {
      const text = row[column.id] ?? '';
      return { value: text, valid: NO_PROBLEM, originalText: text };
    }),
  }));
  return { rows, columns, headingRow };
}

/** The index of the row with the headings, or -1 if there is none. */
function findHeadingRow(rows: readonly SheetRow[]): number {
  const countKnownHeadings = (row: SheetRow) => new Set(row.map(recogniseField).filter(Boolean)).size;
  const counts = rows.slice(0, HEADING_SEARCH_ROWS).map(countKnownHeadings);
  const highestCount = Math.max(0, ...counts);
  // A single known word isn't enough, because it could also be somebody's data.
  return highestCount > 1 ? counts.indexOf(highestCount) : -1;
}

/** Creates a column for each column of the spreadsheet that isn't empty. */
function createColumns(rows: readonly SheetRow[], headingRow: number): ImportColumn[] {
  const columnCount = rows.reduce((count, row) => Math.max(count, row.length), 0);
  const columns: ImportColumn[] = [];
  for (let id = 0; id < columnCount; id++) {
    const hasText = rows.some((row) => row[id]?.trim());
    if (!hasText) continue;

    // If the column has no heading, its first cell is used as its name.
    const firstCell = rows.find((row) => id < row.length)?.[id];
    const heading = rows[headingRow]?.[id] ?? firstCell ?? '';
    columns.push({ id, heading, field: recogniseField(heading) });
  }
  return columns;
}

/** "Nombre" usually means the first name. If there is no column for last names, it contains the full name. */
function recogniseSpanishFullNames(columns: readonly ImportColumn[]): void {
  const hasLastNames = columns.some(({ field }) => field === 'lastName');
  const nombreColumn = columns.find(({ heading }) => toSearchText(heading).trim() === 'nombre');
  if (nombreColumn && !hasLastNames) {
    nombreColumn.field = 'fullName';
  }
}

/**
 * If one column is clearly for mobile numbers, the other columns with phone numbers must be landlines. These aren't
 * imported.
 */
function ignoreLandlines(columns: readonly ImportColumn[]): void {
  const phoneColumns = columns.filter(({ field }) => field === 'mobile');
  const isClearlyMobile = ({ heading }: ImportColumn) => /mobile|movil|cell/.test(toSearchText(heading));
  if (!phoneColumns.some(isClearlyMobile)) return;

  for (const column of phoneColumns) {
    if (!isClearlyMobile(column)) {
      column.field = '';
    }
  }
}

/** Finds a problem with the columns, such as "noEmail". This is a part of a translation key. */
export function findColumnProblem(columns: readonly ImportColumn[]): string | undefined {
  const fields = columns.map(({ field }) => field);
  if (fields.some((field) => !field)) return 'unset';

  // Only notes can be in several columns.
  const uniqueFields = fields.filter((field) => field !== NOTES_FIELD);
  const hasRepeatedField = new Set(uniqueFields).size < uniqueFields.length;
  if (hasRepeatedField) return 'twice';

  const hasFullName = fields.includes('fullName');
  const hasFirstName = fields.includes('firstName');
  const hasLastName = fields.includes('lastName');
  if (hasFullName && (hasFirstName || hasLastName)) return 'bothNames';
  if (!hasFullName && !(hasFirstName && hasLastName)) return 'noName';
  return fields.includes('email') ? undefined : 'noEmail';
}

/** Marks invalid cells, and converts mobile numbers to the form that the server expects. */
export function checkCells(
  rows: readonly ImportRow[],
  columns: readonly ImportColumn[],
  sheet: SheetRows,
  readMobile: (text: string) => string | undefined,
  countryCode?: string,
): ImportRow[] {
  const isMonthFirst = columns.map(
    (column) => column.field === 'dob' && areDatesMonthFirst(columnTexts(sheet, column), countryCode),
  );
  const checkCell = ({ value, originalText }: ImportCell, columnIndex: number): CheckedValue => {
    const text = originalText ?? value;
    switch (columns[columnIndex]?.field) {
      case 'email':
        return { value: text, valid: isMailAddress(text.trim()) ? NO_PROBLEM : 'badEmail' };
      case 'fullName':
      case 'firstName':
        return { value: text, valid: text.trim() ? NO_PROBLEM : 'noName' };
      case 'dob': {
        // In a corrected cell, the day always comes first.
        const isCorrected = originalText === undefined;
        return checkBirthday(text, !isCorrected && isMonthFirst[columnIndex]);
      }
      case 'mobile':
        return checkMobileNumber(text, readMobile);
      default:
        return { value: text, valid: NO_PROBLEM };
    }
  };
  return rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell, columnIndex) => ({ ...cell, ...checkCell(cell, columnIndex) })),
  }));
}

type CheckedValue = Pick<ImportCell, 'value' | 'valid'>;

function checkBirthday(text: string, isMonthFirst: boolean | undefined): CheckedValue {
  const birthday = parseBirthday(text, isMonthFirst);
  if (birthday) return { value: birthday, valid: NO_PROBLEM };

  const isEmpty = !text.trim();
  return { value: text, valid: isEmpty ? NO_PROBLEM : 'badDate' };
}

function checkMobileNumber(text: string, readMobile: (text: string) => string | undefined): CheckedValue {
  const trimmedText = text.trim();
  if (!trimmedText) return { value: text, valid: 'missingTel' };

  const mobileNumber = readMobile(trimmedText);
  return mobileNumber ? { value: mobileNumber, valid: NO_PROBLEM } : { value: text, valid: 'badTel' };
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
  const birthdaysByName = new Map<string, string[]>();
  for (const member of members) {
    const name = normalisedName(member);
    const birthdays = birthdaysByName.get(name) ?? [];
    birthdaysByName.set(name, [...birthdays, normalisedBirthday(member.dob)]);
  }
  const isExistingMember = (row: ImportRow) => {
    const person = toNewContact(row, columns, { sendsInvite: false, inactive: undefined });
    const birthday = normalisedBirthday(person.dob);
    // A father and son can have the same name, so the birthday is compared, too.
    const memberBirthdays = birthdaysByName.get(normalisedName(person)) ?? [];
    return memberBirthdays.some(
      (memberBirthday) => !memberBirthday || !birthday || memberBirthday === birthday,
    );
  };
  return new Set(rows.filter(isExistingMember).map(({ id }) => id));
}

const normalisedName = (person: Pick<ExistingMember, 'firstName' | 'lastName'>) =>
  toSearchText(fullName(person)).replace(/\s+/g, ' ');

const maleWords = ['m', 'male', 'masculino', 'hombre', 'varon', 'h', 'nino', 'chico'];
const femaleWords = ['f', 'female', 'femenino', 'mujer', 'nina', 'chica'];

/**
 * Reads the gender in the different ways in which clubs write it. In Spanish, "M" can mean "mujer" (female) or
 * "masculino" (male). If the column also contains "H" for "hombre", it means female. If the column contains "F" for
 * "femenino", it means male. Otherwise the gender stays unspecified.
 */
function readGender(text: string, heading: string, wordsInColumn: ReadonlySet<string>): string {
  const word = toSearchText(text);
  const meansMujer = word === 'm' && wordsInColumn.has('h');
  if (meansMujer) return 'female';

  const isSpanish = /^(sexo|genero)/.test(toSearchText(heading));
  const isAmbiguous = word === 'm' && isSpanish && !wordsInColumn.has('f');
  if (isAmbiguous) return 'unspecified';
  if (maleWords.includes(word)) return 'male';
  return femaleWords.includes(word) ? 'female' : 'unspecified';
}

/** Converts a row to the data for an invitation. */
export function toNewContact(
  { cells }: ImportRow,
  columns: readonly ImportColumn[],
  { sendsInvite, inactive }: { sendsInvite: boolean; inactive: boolean | undefined },
  sheet: SheetRows = [],
): InvitedPerson {
  const person: InvitedPerson = {
    firstName: '',
    lastName: '',
    mobileNumber: '',
    delayInvite: !sendsInvite,
    emailUser: true,
    address: inactive === undefined ? {} : { inactive },
    registrationOptionValues: [],
  };
  for (const [index, column] of columns.entries()) {
    const cell = cells[index] ?? { value: '', valid: NO_PROBLEM };
    if (column.clubOption) {
      person.registrationOptionValues.push({
        clubRegistrationOptionId: column.clubOption.clubRegistrationOptionId,
        registrationOptionValue: { ...emptyAnswer, textValue: cell.value },
      });
    } else {
      setPersonField(person, column, cell, sheet);
    }
  }
  return person;
}

type InvitedPerson = NewContact &
  Required<Pick<NewContact, 'firstName' | 'lastName' | 'address' | 'registrationOptionValues'>>;

/** Writes the value of a cell to the field of the person to which its column belongs. */
function setPersonField(
  person: InvitedPerson,
  column: ImportColumn,
  cell: ImportCell,
  sheet: SheetRows,
): void {
  const { field, heading } = column;
  const text = cell.value.trim();
  const validText = cell.valid ? '' : text;
  switch (field) {
    case 'fullName': {
      const [firstName = ''] = text.split(' ');
      person.firstName = firstName;
      person.lastName = text.slice(firstName.length).trim();
      break;
    }
    case 'mobile':
      person.mobileNumber = validText;
      break;
    case 'dob':
      person.dob = validText;
      break;
    case 'gender': {
      const wordsInColumn = columnTexts(sheet, column).map((other) => toSearchText(other.trim()));
      person.gender = readGender(text, heading, new Set(wordsInColumn));
      break;
    }
    case NOTES_FIELD: {
      const previousNotes = person.address.notes ?? '';
      const title = heading && `${heading}: `;
      person.address.notes = `${previousNotes}${title}${cell.value}\n `;
      break;
    }
    default:
      if (field.startsWith(ADDRESS_PREFIX)) {
        Object.assign(person.address, { [field.slice(ADDRESS_PREFIX.length)]: cell.value });
      } else {
        Object.assign(person, { [field]: text });
      }
  }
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
    const isAsked = clubOption?.deleted === -1 && clubOption.isLive;
    if (!isAsked) return [];

    const { ageGroup, clubRegistrationOptionId } = clubOption;
    const isForAdults = ageGroup === 'ALL' || ageGroup === 'ADULTS';
    const hasTextAnswer = type === 'TEXT' || type === 'LONG_TEXT';
    const isPrivacyNotice = tag.includes('Privacy');
    if (!isForAdults || !hasTextAnswer || isPrivacyNotice) return [];

    return {
      field: `clubOption>>${clubRegistrationOptionId}>>${type}`,
      label: `${title || markupToLine(description)} (${ageGroup})`,
      clubOption: { type, clubRegistrationOptionId },
    };
  });
}
