import { File, insist, type Paths } from '../handlers';
import type { World } from '../world';
import { outsidePage } from './outside-page';

/** Where members would buy tickets of their club's lottery, and its sales as a table to import. */
export function ticketPages(world: World): Paths {
  return {
    'GET /outside/lottery/': ({ rest, session }) => {
      const [code = '', file] = rest.split('/');
      const club = world.clubs.get(code);
      insist(club, 'There is no such lottery');
      // Who bought tickets is for who runs the lottery.
      if (file) insist(session(code).treasurer, 'Only those who keep the club’s money can do this');
      if (file) return new File('text/csv; charset=utf-8', sales(world, code));
      return outsidePage(`${club.title} lottery`, 'The local server stands in for the ticket office.', []);
    },
  };
}

const heading = [
  ...['First name', 'Last name', 'Tickets', 'Price', 'Draw', 'Order', 'Address', 'Town', 'Postcode'],
  ...['Country', 'Paid by', 'Renews', 'Source', 'Consent', 'Mobile', 'Landline', 'Email'],
];

/** Seven members and a neighbour who isn't one. */
function sales(world: World, club: string): string {
  const buyers = world
    .members(club)
    .filter(({ guardianIds, waiting }) => !guardianIds.length && !waiting)
    .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
    .filter(({ email }) => email)
    .slice(0, 7);
  const neighbour = { firstName: 'Perpetua', lastName: 'Vane', email: 'perpetua@neighbour.example' };
  const rows = [...buyers, neighbour].map(({ firstName, lastName, email }, index) => [
    ...[firstName, lastName, '1', '5.00', 'Saturday', `T-${1000 + index}`, '1 Quay Lane, Saltmarsh', ''],
    ...['', 'GB', 'Card', 'yes', 'Web', 'yes', '', '', email],
  ]);
  return [heading, ...rows].map((row) => row.map((cell) => `"${cell}"`).join(',')).join('\r\n');
}
