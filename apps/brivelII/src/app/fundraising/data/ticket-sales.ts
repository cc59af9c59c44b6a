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

const lastPhoneDigits = (phone: string) => phone.replace(/\D/g, '').slice(-9);
const normaliseText = (text: string) => text.trim().toLowerCase();

/** Returns the sales in a spreadsheet, without its heading and empty rows. */
export function parseTicketSales(rows: readonly (readonly string[])[]): TicketSale[] {
  const filled = rows.filter((cells) => cells.some((cell) => cell.trim()));
  return filled
    .filter((cells, index) => index > 0 || hasContactDetails(cells))
    .map((cells) => ({ cells, email: normaliseText(cells[emailIndex] ?? '') }));
}

const hasContactDetails = (cells: readonly string[]) =>
  (cells[emailIndex] ?? '').includes('@') || lastPhoneDigits(cells[mobileIndex] ?? '').length > 6;

/**
 * Finds the members who have bought the tickets by their email address or phone number. If a family shares these, the
 * first name decides. Former members are only considered if nobody else matches.
 */
export function validateNames(sales: readonly TicketSale[], members: readonly Contact[]): TicketSale[] {
  const former = members.filter(isDeletedMember);
  const live = members.filter((member) => !former.includes(member));
  return sales.map((sale) => {
    const here = findBuyers(sale, live);
    const found = here.length ? here : findBuyers(sale, former);
    const words = new Set(sale.cells.slice(0, 5).flatMap((cell) => normaliseText(cell).split(/\s+/)));
    const named = found.filter(({ firstName }) =>
      normaliseText(firstName)
        .split(/\s+/)
        .every((word) => words.has(word)),
    );
    const [match, ...others] = named.length ? named : found;
    return others.length || !match ? sale : { ...sale, userAccountId: match.userAccountId };
  });
}

function findBuyers({ cells, email }: TicketSale, members: readonly Contact[]): Contact[] {
  const byMail = email ? members.filter((member) => normaliseText(member.email) === email) : [];
  const phone = lastPhoneDigits(cells[mobileIndex] ?? '');
  if (byMail.length || phone.length < 7) return byMail;
  return members.filter(({ mobiles }) =>
    mobiles.some(({ number }) => lastPhoneDigits(String(number)) === phone),
  );
}

/**
 * Returns the sales that the server has recorded for this day, but that the app still considers new because the
 * server's answer got lost. `buyers` contains the buyer's id for each recorded ticket.
 */
export function findUnconfirmedSales(
  sales: readonly TicketSale[],
  date: number,
  buyers: readonly (number | undefined)[],
): TicketSale[] {
  const unheard = [...buyers];
  const takesOne = ({ userAccountId }: TicketSale) => {
    const at = unheard.indexOf(userAccountId);
    if (at >= 0) {
      unheard.splice(at, 1);
    }
    return at >= 0;
  };
  sales.filter(({ recordedDate }) => recordedDate === date).forEach(takesOne);
  return sales.filter((sale) => !sale.recordedDate && takesOne(sale));
}

/** Numbers each buyer's tickets of the day. The numbers continue after the tickets that were recorded before. */
export function numberTicketsByBuyer(
  sales: readonly TicketSale[],
  buyers: readonly (number | undefined)[],
): ReadonlyMap<TicketSale, number> {
  const taken = [...buyers];
  return new Map(
    sales.map((sale) => {
      taken.push(sale.userAccountId);
      return [sale, taken.filter((id) => id === sale.userAccountId).length];
    }),
  );
}
