/*
 * Plays a lottery through its web pages as a visitor who isn’t signed in, then follows the emailed
 * link to the sales table.
 */
import { expect, it } from 'vitest';
import { FileResponse, type PathRequest, Session } from '../handlers';
import { World } from '../world';
import { ticketPages } from './lottery-pages';

it('sells a ticket, draws a winner, and sends the sales report to people who can import it', async () => {
  const world = new World();
  const pages = ticketPages(world);
  const visitor = { sessionIn: (club: string) => new Session(world, 0, club) };
  const ask = (path: 'GET' | 'POST', rest: string, fields = {}) =>
    pages[`${path} /outside/lottery/`]?.({
      ...visitor,
      subpath: rest,
      fields,
    } as PathRequest) as FileResponse;
  const buyer = { firstName: 'Ada', lastName: 'O"Neill', email: 'ada@visitor.example' };
  // Seven members and a neighbour already hold T-1000 to T-1007, so the first buyer gets 1000 + 8.
  expect(ask('POST', 'saltmarsh', buyer).content).toContain('Ticket T-1008 is yours');
  // This name belongs to no past draw, and the visitor can’t manage payments.
  expect(() => ask('GET', 'saltmarsh/sales.csv')).toThrow();

  // The winner is random, so any of the nine tickets will do.
  expect(ask('POST', 'saltmarsh', { draw: '' }).content).toMatch(/Ticket T-100\d has won/);
  const letters = world.outbox.letters.filter(({ text }) => text.includes('/outside/lottery/'));
  const [administrator, treasurer, member] = ['Gwenllian Prys-Abercrombie', 'Bo Li', 'Noor Haddad'].map(
    (name) => world.personNamed(name).email,
  );
  const readers = letters.map(({ to }) => to);
  expect(readers).toContain(administrator);
  expect(readers).not.toContain(treasurer);
  expect(readers).not.toContain(member);
  const [, link = ''] = /\/outside\/lottery\/(\S+)/.exec(letters[0]?.text ?? '') ?? [];
  // Quotation marks inside a cell are doubled in CSV.
  expect(String(ask('GET', link).content)).toContain('"Ada","O""Neill"');
});
