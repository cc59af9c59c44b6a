/*
 * Follows an imported spreadsheet through its steps: recognising the columns, finding problems
 * with them, checking the cells, and converting rows to people. Most tests pass their own columns
 * to the later steps, so these don't depend on how headings are recognised. Cells belong to
 * columns by position, while a column's id points to its place in the original sheet. The sheet is
 * passed along separately, because the order of day and month and the meaning of "M" depend on the
 * whole column.
 */
import { expect, test } from 'vitest';
import {
  checkCells,
  createImportTable,
  findColumnProblem,
  findExistingMemberRowIds,
  lacksNameOrEmail,
  toNewContact,
  type ImportColumn,
  type ImportRow,
} from './contacts-table';

/**
 * The ids equal the positions, so `checkCells` can find a column's texts in the sheet. The heading
 * repeats the field, which is why notes later start with "address.notes: ".
 */
const columnsOf = (...fields: string[]): ImportColumn[] =>
  fields.map((field, id) => ({ id, field, heading: field }));
/**
 * Accepts a mobile number with or without its leading 0, but no spaces. Anything else gives
 * undefined, which `checkCells` marks as "badTel".
 */
const uk = (text: string) => (/^0?7\d{9}$/.test(text) ? `+44${text.replace(/^0/, '')}` : undefined);

test('keeps each cell in its column, even if other cells in the row are missing', () => {
  const { rows, columns } = createImportTable([
    ['Name', 'E-mail ', 'Date of birth'],
    ['Cher', undefined, '20/05/1946'],
    [],
    ['Mo', 'mo@club.example', '', 'Shoes'],
  ]);
  // The heading row has no fourth cell, so the name "Shoes" comes from the first row that is long
  // enough.
  expect(columns.map(({ field, heading }) => [field, heading])).toEqual([
    ['fullName', 'Name'],
    ['email', 'E-mail '],
    ['dob', 'Date of birth'],
    ['', 'Shoes'],
  ]);
  // The heading row and the empty row stay in the table, so row ids still match the positions in
  // the sheet.
  expect(rows.map(({ cells }) => cells.map(({ value }) => value))).toEqual([
    ['Name', 'E-mail ', 'Date of birth', ''],
    ['Cher', '', '20/05/1946', ''],
    ['', '', '', ''],
    ['Mo', 'mo@club.example', '', 'Shoes'],
  ]);
});

test.each([
  [['Nombre', 'Correo'], 'fullName'],
  [['Nombre', 'Apellidos', 'Correo'], 'firstName'],
])('uses the other headings to decide what the first column of %j contains', (headings, field) => {
  expect(createImportTable([headings, headings.map(() => 'x')]).columns[0]?.field).toBe(field);
});

test.each([
  [
    ['Name', 'Telephone', 'Móvil'],
    ['fullName', '', 'mobile'],
  ],
  [
    ['Name', 'Telephone'],
    ['fullName', 'mobile'],
  ],
])('recognises the columns with mobile numbers in %j', (headings, fields) => {
  // "Telephone" counts as a mobile number by itself, but loses its field when another heading
  // clearly says mobile.
  const { columns } = createImportTable([headings, headings.map(() => 'x')]);
  expect(columns.map(({ field }) => field)).toEqual(fields);
});

test('finds the headings below a title, and removes empty columns', () => {
  const { rows, columns, headingRow } = createImportTable([
    ['Riverside Rovers – members'],
    ['No.', 'Surname ', 'First name(s)', '', 'D.O.B.', 'Género', 'Email address'],
    ['1', 'Lund', 'Ada', ' ', '12/05/2014', 'F', 'ada@list.example'],
  ]);
  expect(headingRow).toBe(1);
  // The fourth column contains only blanks and is dropped. The birthday is still read from index 4
  // of the sheet, because the column keeps that id.
  expect(columns.map(({ field }) => field)).toEqual(['', 'lastName', 'firstName', 'dob', 'gender', 'email']);
  expect(rows.at(-1)?.cells.map(({ value }) => value)).toEqual([
    '1',
    'Lund',
    'Ada',
    '12/05/2014',
    'F',
    'ada@list.example',
  ]);
});

// The checks run in a fixed order and only the first problem is returned. Notes are the one field
// that may be repeated.
test.each([
  [['fullName', 'email', ''], 'unset'],
  [['fullName', 'email', 'email'], 'twice'],
  [['fullName', 'email', 'address.notes', 'address.notes'], undefined],
  [['fullName', 'lastName', 'email'], 'bothNames'],
  [['firstName', 'email'], 'noName'],
  [['firstName', 'lastName', 'mobile'], 'noEmail'],
])('finds the problem with the columns %s', (fields, fault) => {
  expect(findColumnProblem(columnsOf(...fields))).toBe(fault);
});

test('marks invalid cells', () => {
  const columns = columnsOf('fullName', 'email', 'mobile');
  const sheet = [
    ['Noor', 'noor@club.example', '07700 900142'.replace(' ', '')],
    ['Wren', 'wren@club', '020 7946 0000'],
    ['Sami', 'NOOR@club.example ', ''],
    [' ', 'nobody@club.example', '7700900142'],
  ];
  const checked = checkCells(createImportTable(sheet).rows, columns, sheet, uk);
  expect(checked.map(({ cells }) => cells.map(({ valid }) => valid))).toEqual([
    ['', '', ''],
    ['', 'badEmail', 'badTel'],
    ['', '', 'missingTel'],
    ['noName', '', ''],
  ]);
  expect(checked[0]?.cells[2]?.value).toBe('+447700900142');
  // Only a bad name or email address blocks a row. Sami has no phone number and can still be
  // added.
  expect(checked.map(lacksNameOrEmail)).toEqual([false, true, false, true]);
});

test.each([
  ['MALE', 'male'],
  ['f', 'female'],
  ['Varón', 'male'],
  ['Non-binary', 'unspecified'],
  ['', 'unspecified'],
])('reads the gender %s', (value, gender) => {
  // No sheet is passed here, so the word has to be understood without the rest of its column.
  const row = { id: 0, cells: [{ value, valid: '' as const }] };
  const options = { sendsInvite: false, inactive: undefined };
  expect(toNewContact(row, columnsOf('gender'), options)).toMatchObject({ gender });
});

test.each([
  ['Sexo', ['H', 'M'], ['male', 'female']],
  ['Sexo', ['M', 'F'], ['male', 'female']],
  ['Sexo', ['M', 'M'], ['unspecified', 'unspecified']],
  ['Gender', ['M', 'M'], ['male', 'male']],
  ['Género', ['Niña', 'Niño'], ['female', 'male']],
])('reads a whole column with the heading “%s”: %s', (heading, values, genders) => {
  const rows = values.map((value, id) => ({ id, cells: [{ value, valid: '' as const }] }));
  const columns = [{ id: 0, field: 'gender', heading }];
  const options = { sendsInvite: false, inactive: undefined };
  const sheet = values.map((value) => [value]);
  // With "H" in the column, "M" is read as female, and with "F" as male. Two times "M" below
  // "Sexo" stays unspecified, but below "Gender" it is male.
  expect(rows.map((row) => toNewContact(row, columns, options, sheet).gender)).toEqual(genders);
});

test('converts a row to a person', () => {
  const clubOption = { type: 'TEXT', clubRegistrationOptionId: 7 } as const;
  const columns = [
    ...columnsOf('fullName', 'email', 'mobile', 'gender', 'address.notes', 'address.notes', 'address.city'),
    { id: 7, field: 'clubOption>>7>>TEXT', heading: 'Bus stop', clubOption },
  ];
  // "none" isn't a valid number, so the person gets an empty one. The space before the email
  // address is removed only when the person is created.
  const sheet = [['Mary Ann Smith', ' m@club.example', 'none', 'MALE', 'a', 'b', 'Tern', 'Pier']];
  const [row] = checkCells(createImportTable(sheet).rows, columns, sheet, uk);
  const person = row && toNewContact(row, columns, { sendsInvite: false, inactive: undefined });
  expect(person).toMatchObject({
    firstName: 'Mary',
    lastName: 'Ann Smith',
    email: 'm@club.example',
    mobileNumber: '',
    gender: 'male',
    delayInvite: true,
    address: { notes: 'address.notes: a\n address.notes: b\n ', city: 'Tern' },
    registrationOptionValues: [
      { clubRegistrationOptionId: 7, registrationOptionValue: { textValue: 'Pier' } },
    ],
  });
  // The key itself must be missing, not just undefined.
  expect(person?.address).not.toHaveProperty('inactive');
});

// An order that is unusual for the country needs more than a third of the dates. In the first case
// 1 of 2 is enough, but 1 of 3 isn't, so "12/31/2014" stays as it is. Dates such as "7.8.2013"
// aren't counted, as their order is certain.
test.each([
  ['gb', ['05/28/2011', '06/05/2012'], ['28/05/2011', '05/06/2012']],
  ['us', ['28/05/2011', '06/05/2012'], ['28/05/2011', '06/05/2012']],
  ['us', ['03/04/2011'], ['04/03/2011']],
  ['gb', ['03/04/2011'], ['03/04/2011']],
  // A single mistake doesn't change the other birthdays.
  ['gb', ['03/04/2012', '12/31/2014', '01/02/2010'], ['03/04/2012', '12/31/2014', '01/02/2010']],
  ['gb', ['05/28/2011', '7.8.2013', '6 May 2012'], ['28/05/2011', '07/08/2013', '06/05/2012']],
])('recognises whether the day or the month comes first, in %s: %s', (country, days, birthdays) => {
  const columns = columnsOf('dob');
  const sheet = days.map((day) => [day]);
  const read = (rows: ImportRow[]) => checkCells(rows, columns, sheet, uk, country);
  const once = read(createImportTable(sheet).rows);
  // The rows are also checked one by one. The order of day and month then has to be remembered, because the other dates
  // are gone.
  for (const [at, row] of once.entries()) {
    // A second check starts from `originalText`, not from the converted value. Otherwise
    // "06/05/2012" would become "05/06/2012" and then be swapped back.
    expect(read([row])[0]?.cells[0]?.value).toBe(birthdays[at]);
  }
  // Without `originalText` the cell counts as corrected by hand, so the day comes first even in a
  // column with the month first.
  const corrected = { id: 9, cells: [{ value: '06/05/2012', valid: '' as const }] };
  const twice = read([...once, corrected]);
  expect(twice.map(({ cells }) => cells[0]?.value)).toEqual([...birthdays, '06/05/2012']);
});

test('finds people who are already in the club, even with another email address, but not those with another birthday', () => {
  const columns = columnsOf('fullName', 'email', 'dob');
  const { rows } = createImportTable([
    ['maelle  kowalczyk', 'new@list.example', ''],
    ['Sami Haddad', 'sami@list.example', '01/02/1980'],
    ['Ada Lund', 'ada@list.example', ''],
    ['Bo Li', 'bo@list.example', '05/03/2010'],
  ]);
  const members = [
    { firstName: 'Bo', lastName: 'Li', dob: '5/3/2010' },
    { firstName: 'Maëlle', lastName: 'Kowalczyk', dob: '03/04/1990' },
    { firstName: 'Sami', lastName: 'Haddad', dob: '05/06/2014' },
  ];
  // Row 0 matches despite the accent, the double space and the missing birthday. Row 1 has the
  // same name as a member but another birthday, and in row 3 "05/03/2010" equals "5/3/2010".
  expect([...findExistingMemberRowIds(rows, columns, members)]).toEqual([0, 3]);
});
