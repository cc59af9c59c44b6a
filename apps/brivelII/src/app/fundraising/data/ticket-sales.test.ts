/*
 * Checks the path of a ticket sale from a spreadsheet row to a numbered ticket: rows are parsed,
 * matched with members, compared with what the server has recorded, and numbered for each buyer.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { findUnconfirmedSales, numberTicketsByBuyer, parseTicketSales, validateNames } from './ticket-sales';

/**
 * Builds 18 cells, of which 14 is column O and 16 is column Q, where the parser looks for the
 * phone number and the email address.
 */
const row = (name: string, email: string, mobile = '') => {
  const cells = [name, ...Array.from({ length: 17 }, () => '')];
  cells[14] = mobile;
  cells[16] = email;
  return cells;
};
/**
 * A `deleted` of -1 makes a current member, and a time such as 9 a former one.
 */
const member = (userAccountId: number, firstName: string, email: string, number = '', deleted = -1) =>
  ({ userAccountId, firstName, email, deleted, mobiles: [{ number }] }) as unknown as Contact;

it('finds the buyers of tickets, and leaves unclear ones to the user', () => {
  const sales = parseTicketSales([
    row('First name', 'Email', 'Mobile'),
    row('Ann Lee', 'LEE@club.example'),
    row('Somebody', 'lee@club.example'),
    row('Bo', '', '+44 7700 900123'),
    row('Gone', 'gone@club.example'),
    row('Back', 'back@club.example'),
    row('Nobody', 'nobody@club.example'),
    row('', ''),
  ]);
  const members = [
    member(1, 'Ann', 'lee@club.example'),
    member(2, 'Cy', 'lee@club.example'),
    member(3, 'Bo', 'bo@club.example', '07700 900123'),
    member(4, 'Gone', 'gone@club.example', '', 9),
    member(5, 'Back', 'back@club.example', '', 9),
    member(6, 'Back', 'back@club.example'),
  ];
  const found = validateNames(sales, members).map(({ userAccountId }) => userAccountId);
  // The heading and the empty row are gone. Ann's name decides between two members with one
  // address, while "Somebody" fits neither. Bo is found by the last nine digits of the phone
  // number. Gone is a former member without a current match, but for Back the current member 6
  // wins over 5.
  expect(found).toEqual([1, undefined, 3, 4, 6, undefined]);
});

it('recognises tickets that were recorded although the answer got lost', () => {
  const [monday, tuesday] = [1, 2];
  const sales = [
    { cells: ['first'], email: '', userAccountId: 1, recordedDate: monday },
    { cells: ['second'], email: '', userAccountId: 1 },
    { cells: ['third'], email: '', userAccountId: 1 },
    { cells: ['other'], email: '', userAccountId: 2 },
  ];
  const [, second] = sales;
  // The server has two tickets of member 1 and the app knows of one on Monday, so the first new
  // sale is the unconfirmed one. With a single recorded ticket, none is left over. On Tuesday
  // nothing is confirmed yet, so one recorded ticket is enough.
  expect(findUnconfirmedSales(sales, monday, [1, 1, 3])).toEqual([second]);
  expect(findUnconfirmedSales(sales, monday, [1])).toEqual([]);
  expect(findUnconfirmedSales(sales, tuesday, [1])).toEqual([second]);
});

it('continues the numbers of a member’s tickets on that day', () => {
  const sales = [1, 2, 1].map((userAccountId) => ({ cells: [], email: '', userAccountId }));
  // Member 1 already has one ticket, so the two new ones get 2 and 3, while member 2 starts at 1.
  expect([...numberTicketsByBuyer(sales, [1, 3]).values()]).toEqual([2, 1, 3]);
});
