import { isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** Returns the index of a spreadsheet's column, such as 0 for "A". */
export const convertCharasterToIndexInAlphabet = (letter: string) => letter.toLowerCase().charCodeAt(0) - 97;

export const mobileIndex = convertCharasterToIndexInAlphabet('O');
export const emailIndex = convertCharasterToIndexInAlphabet('Q');

/** A row of the spreadsheet, with the member who has bought the ticket. */
export interface TicketSale {
  /** The texts of the row as they are in the file. */
  cells: readonly string[];
  email: string;
  userAccountId?: number;
  /** The day to which the ticket was assigned when it was recorded. Undefined before that. */
  recordedDate?: number;
}

export const sortByAttentionFirst = (one: TicketSale, other: TicketSale): number =>
  (one.cells[0] ?? '').localeCompare(other.cells[0] ?? '');

const MIN_PHONE_DIGITS = 7;
/** The last digits of a phone number are the same with and without the country's code. */
const COMPARED_PHONE_DIGITS = 9;

const lastPhoneDigits = (phone: string) => phone.replace(/\D/g, '').slice(-COMPARED_PHONE_DIGITS);
const normaliseText = (text: string) => text.trim().toLowerCase();
const splitWords = (text: string) => normaliseText(text).split(/\s+/);

/** Returns the sales in a spreadsheet, without its heading and empty rows. */
export function parseTicketSales(rows: readonly (readonly string[])[]): TicketSale[] {
  const filledRows = rows.filter((cells) => cells.some((cell) => cell.trim()));
  const [firstRow = [], ...otherRows] = filledRows;
  const saleRows = hasContactDetails(firstRow) ? filledRows : otherRows;
  return saleRows.map((cells) => ({ cells, email: normaliseText(cells[emailIndex] ?? '') }));
}

function hasContactDetails(cells: readonly string[]): boolean {
  const hasEmail = !!cells[emailIndex]?.includes('@');
  const phoneDigits = lastPhoneDigits(cells[mobileIndex] ?? '');
  return hasEmail || phoneDigits.length >= MIN_PHONE_DIGITS;
}

/**
 * Finds the members who have bought the tickets by their email address or phone number. If a family shares these, the
 * first name decides. Former members are only considered if nobody else matches.
 */
export function validateNames(sales: readonly TicketSale[], members: readonly Contact[]): TicketSale[] {
  const formerMembers = members.filter(isDeletedMember);
  const currentMembers = members.filter((member) => !isDeletedMember(member));
  return sales.map((sale) => {
    const currentBuyers = findBuyers(sale, currentMembers);
    const possibleBuyers = currentBuyers.length ? currentBuyers : findBuyers(sale, formerMembers);
    const buyer = chooseBuyerByName(sale, possibleBuyers);
    return buyer ? { ...sale, userAccountId: buyer.userAccountId } : sale;
  });
}

/** Returns the only person whose first name is in the row, or undefined if several people remain. */
function chooseBuyerByName({ cells }: TicketSale, possibleBuyers: readonly Contact[]): Contact | undefined {
  const wordsInRow = new Set(cells.slice(0, 5).flatMap(splitWords));
  const isNamedInRow = ({ firstName }: Contact) =>
    splitWords(firstName).every((word) => wordsInRow.has(word));
  const namedBuyers = possibleBuyers.filter(isNamedInRow);
  const remainingBuyers = namedBuyers.length ? namedBuyers : possibleBuyers;
  return remainingBuyers.length === 1 ? remainingBuyers[0] : undefined;
}

/** Finds the members with the email address in the row, or else those with its phone number. */
function findBuyers({ cells, email }: TicketSale, members: readonly Contact[]): Contact[] {
  const membersWithEmail = email ? members.filter((member) => normaliseText(member.email) === email) : [];
  const phoneDigits = lastPhoneDigits(cells[mobileIndex] ?? '');
  if (membersWithEmail.length || phoneDigits.length < MIN_PHONE_DIGITS) return membersWithEmail;

  return members.filter(({ mobiles }) =>
    mobiles.some(({ number }) => lastPhoneDigits(String(number)) === phoneDigits),
  );
}

/**
 * Returns the sales that the server has recorded for this day, but that the app still considers new because the
 * server's answer got lost. `recordedBuyers` contains the buyer's id for each recorded ticket.
 */
export function findUnconfirmedSales(
  sales: readonly TicketSale[],
  date: number,
  recordedBuyers: readonly BuyerId[],
): TicketSale[] {
  const newSales = sales.filter(({ recordedDate }) => !recordedDate);
  const confirmedBuyers = buyersOf(sales.filter(({ recordedDate }) => recordedDate === date));
  const newBuyers = [...new Set(buyersOf(newSales))];
  return newBuyers.flatMap((buyer) => {
    const recordedCount = countTickets(recordedBuyers, buyer);
    const confirmedCount = countTickets(confirmedBuyers, buyer);
    const unconfirmedCount = Math.max(0, recordedCount - confirmedCount);
    const newSalesOfBuyer = newSales.filter(({ userAccountId }) => userAccountId === buyer);
    return newSalesOfBuyer.slice(0, unconfirmedCount);
  });
}

/** The member's id, or undefined if the buyer isn't known. */
type BuyerId = number | undefined;

const buyersOf = (sales: readonly TicketSale[]): BuyerId[] => sales.map(({ userAccountId }) => userAccountId);

const countTickets = (buyers: readonly BuyerId[], buyer: BuyerId): number =>
  buyers.filter((id) => id === buyer).length;

/** Numbers each buyer's tickets of the day. The numbers continue after the tickets that were recorded before. */
export function numberTicketsByBuyer(
  sales: readonly TicketSale[],
  recordedBuyers: readonly BuyerId[],
): ReadonlyMap<TicketSale, number> {
  const buyers = [...recordedBuyers];
  const ticketNumbers = new Map<TicketSale, number>();
  for (const sale of sales) {
    buyers.push(sale.userAccountId);
    ticketNumbers.set(sale, countTickets(buyers, sale.userAccountId));
  }
  return ticketNumbers;
}
