import { isMailAddress } from '@common/mail-address';
import { websiteLanguage } from '@common/site-pages';
import { areaState } from '../area-state';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { safeName, sendLetter, sendLetterToAddress, type LetterTemplate } from '../letters';
import type { StoredClub, World } from '../world';
import { memberIdsWithRight } from './member-ids-with-right';
import { externalPage } from './outside-page';

interface Buyer {
  firstName: string;
  lastName: string;
  email: string;
}

/**
 * The people who have bought tickets for each club’s lottery, and the tables of past draws. The tables have random
 * names, so that nobody can guess their address.
 */
const ticketOfficeOf = areaState(() => ({
  bought: new Map<string, Buyer[]>(),
  draws: new Map<string, string>(),
}));

const ABOUT_OFFICE = 'The local server stands in for the ticket office.';

const prizeLetter: LetterTemplate<{ club: string; ticket: string }> = {
  en: ({ club, ticket }) => ({
    subject: `You’ve won the ${club} lottery!`,
    text: `Your ticket ${ticket} was drawn. You don’t need to do anything: your prize is on its way.`,
  }),
  es: ({ club, ticket }) => ({
    subject: `¡Has ganado en la lotería de ${club}!`,
    text: `Ha salido tu boleto ${ticket}. No tienes que hacer nada: el premio ya está en camino.`,
  }),
};

const salesLetter: LetterTemplate<{ count: number; link: string }> = {
  en: ({ count, link }) => ({
    subject: 'Your lottery draw has taken place',
    text: `${count} tickets were in the draw, and half of the money goes to the club. Here’s the sales file to import: ${link}`,
  }),
  es: ({ count, link }) => ({
    subject: 'La lotería ya tiene ganador',
    text: `Han participado ${count} boletos, y la mitad del dinero es para el club. Este es el archivo de ventas para importar: ${link}`,
  }),
};

/** Stands in for the website on which people buy lottery tickets, and where the lottery is drawn. */
export function ticketPages(world: World): Paths {
  const openLottery = (code = '') => {
    const club = world.clubs.get(code);
    refuseUnless(club, 'We can’t find this lottery');
    return club;
  };
  return {
    'GET /outside/lottery/': ({ subpath, sessionIn }) => {
      const [code = '', fileName = ''] = subpath.split('/');
      const club = openLottery(code);
      if (!fileName) return ticketForm(club);

      const tableOfDraw = ticketOfficeOf(world).draws.get(fileName);
      // Only treasurers may see who has bought tickets. They are signed in, or use the link from their email, which
      // contains a random name.
      const hasSecretLink = tableOfDraw !== undefined;
      const canSeeBuyers = hasSecretLink || sessionIn(code).canManagePayments;
      refuseUnless(canSeeBuyers, 'Only people who manage the club’s payments can do this');
      const table = tableOfDraw ?? createSalesTable(ticketBuyersOf(world, code));
      const headers = { 'content-disposition': 'attachment; filename="sales.csv"' };
      return new FileResponse('text/csv', table, headers);
    },
    'POST /outside/lottery/': ({ subpath: code, fields }) => {
      const club = openLottery(code);
      if ('draw' in fields) return drawLottery(world, club);

      const { firstName = '', lastName = '', email = '' } = fields;
      refuseUnless(firstName.trim() && isMailAddress(email), 'Please enter your name and email address');
      const { bought } = ticketOfficeOf(world);
      const earlierBuyers = bought.get(code) ?? [];
      bought.set(code, [...earlierBuyers, { firstName, lastName, email }]);
      const lastBuyerIndex = ticketBuyersOf(world, code).length - 1;
      return externalPage('You’re in the draw', ABOUT_OFFICE, [
        `Ticket ${ticketNumber(lastBuyerIndex)} is yours.`,
        `<a href="/outside/lottery/${encodeURIComponent(code)}">Back to the lottery</a>`,
      ]);
    },
  };
}

function ticketForm(club: StoredClub): FileResponse {
  const createField = (name: string, label: string, type = 'text') =>
    `<label>${label} <input name="${name}" type="${type}" required></label>`;
  const fields = [
    createField('firstName', 'First name'),
    createField('lastName', 'Last name'),
    createField('email', 'Email', 'email'),
  ].join(' ');
  return externalPage(`${club.title} lottery`, ABOUT_OFFICE, [
    `<form method="post">${fields} <button class="button">Buy a ticket</button></form>`,
    '<form method="post"><p>The draw is every Saturday.</p><button class="button" name="draw">Hold the draw now</button></form>',
  ]);
}

/** Draws the lottery. Emails the winner, and sends the club a table of the sold tickets. */
function drawLottery(world: World, club: StoredClub): FileResponse {
  const buyers = ticketBuyersOf(world, club.club);
  const winnerIndex = Math.floor(Math.random() * buyers.length);
  const winner = buyers[winnerIndex];
  const ticket = ticketNumber(winnerIndex);
  if (winner) {
    const sender = { world, club: club.club, userId: 0 };
    const prize = { club: safeName(club.title), ticket };
    sendLetterToAddress(sender, winner.email, websiteLanguage(club), prizeLetter, prize);
  }

  sendSalesTable(world, club, buyers);
  // Tickets are only valid for one draw.
  ticketOfficeOf(world).bought.delete(club.club);
  return externalPage('The draw is over', ABOUT_OFFICE, [
    `Ticket ${ticket} has won. We’ve emailed the winner, and sent the list of sales to the club’s treasurer.`,
  ]);
}

function sendSalesTable(world: World, { club }: StoredClub, buyers: readonly Buyer[]): void {
  const fileName = `${crypto.randomUUID()}.csv`;
  ticketOfficeOf(world).draws.set(fileName, createSalesTable(buyers));
  const link = `${world.origin}/outside/lottery/${encodeURIComponent(club)}/${fileName}`;
  // Only administrators who can edit the club’s products can import the table.
  const importers = memberIdsWithRight(world, club, ({ rights }) => rights.canEditProducts);
  sendLetter({ world, club, userId: 0 }, importers, salesLetter, { count: buyers.length, link });
}

/** The people with a ticket for the next draw. In the demo, seven members and a neighbour always take part. */
function ticketBuyersOf(world: World, club: string): Buyer[] {
  const adults = world.members(club).filter(({ guardianIds, waiting }) => !guardianIds.length && !waiting);
  const regularPlayers = adults
    .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
    .filter(({ email }) => email)
    .slice(0, 7);
  const neighbour = { firstName: 'Perpetua', lastName: 'Vane', email: 'perpetua@neighbour.example' };
  const otherBuyers = ticketOfficeOf(world).bought.get(club) ?? [];
  return [...regularPlayers, neighbour, ...otherBuyers];
}

const ticketNumber = (buyerIndex: number) => `T-${1000 + buyerIndex}`;

const salesColumns = [
  'First name',
  'Last name',
  'Tickets',
  'Price',
  'Draw',
  'Order',
  'Address',
  'Town',
  'Postcode',
  'Country',
  'Paid by',
  'Renews',
  'Source',
  'Consent',
  'Mobile',
  'Landline',
  'Email',
];

/** Creates a table as text with commas (CSV), with a row for each ticket. */
function createSalesTable(buyers: readonly Buyer[]): string {
  const rows = buyers.map(({ firstName, lastName, email }, index) => [
    firstName,
    lastName,
    '1',
    '5.00',
    'Saturday',
    ticketNumber(index),
    '1 Quay Lane, Saltmarsh',
    '',
    '',
    'GB',
    'Card',
    'yes',
    'Web',
    'yes',
    '',
    '',
    email,
  ]);
  const quote = (cell: string) => `"${cell.replaceAll('"', '""')}"`;
  const lines = [salesColumns, ...rows].map((cells) => cells.map(quote).join(','));
  return lines.join('\r\n');
}
