import { isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** Returns the index of a spreadsheet's column, such as 0 for "A". */
export const convertCharasterToIndexInAlphabet = (letter: string) => letter.toLowerCase().charCodeAt(0) - 97;

export const mobileIndex = convertCharasterToIndexInAlphabet('O');
export const emailIndex = convertCharasterToIndexInAlphabet('Q');

/** A row of the spreadsheet, with the member who has bought the ticket. */
export interface Sale {
  /** The texts of the row as they are in the file. */
  cells: readonly string[];
  email: string;
  userAccountId?: number;
  /** The day to which the ticket was assigned when it was recorded. Undefined before that. */
  booked?: number;
}

export const sortByAttentionFirst = (one: Sale, other: Sale): number =>
  (one.cells[0] ?? '').localeCompare(other.cells[0] ?? '');

const digitsOf = (phone: string) => phone.replace(/\D/g, '').slice(-9);
const plain = (text: string) => text.trim().toLowerCase();

/** Returns the sales in a spreadsheet, without its heading and empty rows. */
export function salesOf(rows: readonly (readonly string[])[]): Sale[] {
  const filled = rows.filter((cells) => cells.some((cell) => cell.trim()));
  return filled
    .filter((cells, index) => index > 0 || isBuyer(cells))
    .map((cells) => ({ cells, email: plain(cells[emailIndex] ?? '') }));
}

const isBuyer = (cells: readonly string[]) =>
  (cells[emailIndex] ?? '').includes('@') || digitsOf(cells[mobileIndex] ?? '').length > 6;

/**
 * Finds the members who have bought the tickets by their email address or phone number. If a family shares these, the
 * first name decides. Former members are only considered if nobody else matches.
 */
export function validateNames(sales: readonly Sale[], members: readonly Contact[]): Sale[] {
  const former = members.filter(isDeletedMember);
  const live = members.filter((member) => !former.includes(member));
  return sales.map((sale) => {
    const here = buyersOf(sale, live);
    const found = here.length ? here : buyersOf(sale, former);
    const words = new Set(sale.cells.slice(0, 5).flatMap((cell) => plain(cell).split(/\s+/)));
    const named = found.filter(({ firstName }) =>
      plain(firstName)
        .split(/\s+/)
        .every((word) => words.has(word)),
    );
    const [match, ...others] = named.length ? named : found;
    return others.length || !match ? sale : { ...sale, userAccountId: match.userAccountId };
  });
}

function buyersOf({ cells, email }: Sale, members: readonly Contact[]): Contact[] {
  const byMail = email ? members.filter((member) => plain(member.email) === email) : [];
  const phone = digitsOf(cells[mobileIndex] ?? '');
  if (byMail.length || phone.length < 7) return byMail;
  return members.filter(({ mobiles }) => mobiles.some(({ number }) => digitsOf(String(number)) === phone));
}

/**
 * Returns the sales that the server has recorded for this day, but that the app still considers new because the
 * server's answer got lost. `buyers` contains the buyer's id for each recorded ticket.
 */
export function bookedUnheard(
  sales: readonly Sale[],
  date: number,
  buyers: readonly (number | undefined)[],
): Sale[] {
  const unheard = [...buyers];
  const takesOne = ({ userAccountId }: Sale) => {
    const at = unheard.indexOf(userAccountId);
    if (at >= 0) {
      unheard.splice(at, 1);
    }
    return at >= 0;
  };
  sales.filter(({ booked }) => booked === date).forEach(takesOne);
  return sales.filter((sale) => !sale.booked && takesOne(sale));
}

/** Numbers each buyer's tickets of the day. The numbers continue after the tickets that were recorded before. */
export function placesOnDay(
  sales: readonly Sale[],
  buyers: readonly (number | undefined)[],
): ReadonlyMap<Sale, number> {
  const taken = [...buyers];
  return new Map(
    sales.map((sale) => {
      taken.push(sale.userAccountId);
      return [sale, taken.filter((id) => id === sale.userAccountId).length];
    }),
  );
}
