import type { Method } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { directoryOf } from '../contacts/state';
import { RequestDispatcher } from '../request-dispatcher';
import { completeRequest } from '../testing/whole';
import { World } from '../world';
import { bulletinsOf } from './reports';
import { demoEmailsOf } from './timeline';

it('lets only the member, their parents and administrators change the member’s e-mail settings', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const idOf = (name: string) => world.personNamed(name).userAccountId;
  const ask = async (name: string, method: Method, fields: object) => {
    const envelope = { method, club: 'saltmarsh', metadata: { uuid: crypto.randomUUID() } };
    const answer = await dispatcher.answer(
      { ...completeRequest(method, fields), ...envelope },
      { userId: idOf(name) },
    );
    return JSON.parse(answer ?? '');
  };
  const stopMails = async (name: string, of: string) => {
    const targetUserAccountId = idOf(of);
    const id = world.membership('saltmarsh', targetUserAccountId)?.addressId ?? 0;
    const addresses = { [id]: { id, stopBrivelMailTimestamp: 5 } };
    return (await ask(name, 'updateSubscribe', { addresses, targetUserAccountId })).responseType;
  };

  expect(await stopMails('Noor Haddad', 'Wren Ito')).toBe('error');
  expect(await stopMails('Noor Haddad', 'Sami Haddad')).toBe('success');
  expect(await stopMails('Wren Ito', 'Wren Ito')).toBe('success');
  const { responseData } = await ask('Wren Ito', 'getSubscriptionStatus', { singleClub: true });
  expect(Object.values(responseData.addresses)).toMatchObject([{ stopBrivelMailTimestamp: 5 }]);
});

it('saves only the changed e-mail settings, and ignores older changes', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const { userAccountId: wren } = world.personNamed('Wren Ito');
  const { addressId: id = 0 } = world.membership('saltmarsh', wren) ?? {};
  const wish = async (name: string, changed: object, before: object, waited = 0) => {
    const wanted = { id, stopBrivelMailTimestamp: -1, stopBrivelSummaryEmailTimestamp: -1, ...before };
    const fields = {
      addresses: { [id]: { ...wanted, ...changed } },
      before: { [id]: wanted },
      targetUserAccountId: wren,
    };
    const metadata = { uuid: crypto.randomUUID(), waited };
    const envelope = { method: 'updateSubscribe', club: 'saltmarsh', metadata };
    await dispatcher.answer(
      { ...completeRequest('updateSubscribe', fields), ...envelope },
      { userId: world.personNamed(name).userAccountId },
    );
    return directoryOf(world).addresses.get(id);
  };
  const now = Date.now();
  await wish('Wren Ito', { stopBrivelMailTimestamp: now }, {});
  // The administrator’s page still shows the previous settings.
  const summary = { stopBrivelSummaryEmailTimestamp: now };
  const stops = { stopBrivelMailTimestamp: now, ...summary };
  expect(await wish('Gwenllian Prys-Abercrombie', summary, {})).toMatchObject(stops);
  // This change was made much earlier, on a phone without a connection.
  expect(await wish('Wren Ito', { stopBrivelMailTimestamp: -1 }, stops, 600_000)).toMatchObject(stops);
  expect(await wish('Wren Ito', { stopBrivelMailTimestamp: -1 }, stops)).toMatchObject({
    stopBrivelMailTimestamp: -1,
    ...summary,
  });
});

it('stores e-mails as valid HTML, even if the club’s name contains special characters', () => {
  const world = new World();
  const pages = [...demoEmailsOf(world), ...bulletinsOf(world)].map(({ html }) => html);
  expect(pages.some((html) => html.includes('&amp;'))).toBe(true);
  expect(pages.filter((html) => /&(?!amp;|lt;|gt;)/.test(html))).toEqual([]);
});

it('shows the report on an e-mail to several members only to its sender and the administrators', async () => {
  const world = new World();
  const dispatcher = new RequestDispatcher(world);
  const idOf = (name: string) => world.personNamed(name).userAccountId;
  const ask = async (name: string, method: Method, fields: object) => {
    const envelope = { method, club: 'saltmarsh', metadata: { uuid: crypto.randomUUID() } };
    const answer = await dispatcher.answer(
      { ...completeRequest(method, fields), ...envelope },
      { userId: idOf(name) },
    );
    return JSON.parse(answer ?? '').responseData;
  };
  const [wren, sami] = [idOf('Wren Ito'), idOf('Sami Haddad')];
  const { addressId = 0 } = world.membership('saltmarsh', wren) ?? {};
  directoryOf(world).addresses.set(addressId, { stopBrivelNewMessageTimestamp: 5 } as never);
  await ask('Gwenllian Prys-Abercrombie', 'sendMessageMkII', {
    conversationHash: 'broadcast',
    broadcast: true,
    copyViaEmail: true,
    message: 'Bring boots',
    attachments: [],
    userAccountIds: [wren, sami],
  });

  const latest = async (name: string) => {
    const asked = { offset: 0, noOneToOnes: true, getBrivelEmailEvents: false };
    return (await ask(name, 'getForwardedEmailsReports', asked)).emails[0];
  };
  const report = await latest('Gwenllian Prys-Abercrombie');
  expect(report).toMatchObject({ targetSends: 2, recipientCount: 1, toUserName: 'Sami Haddad and Wren Ito' });
  expect((await latest('Maëlle Kowalczyk')).subject).not.toBe(report.subject);
  const { forwardedEmailId } = report;
  const { emailEventStats } = await ask('Gwenllian Prys-Abercrombie', 'getEmailEventStats', {
    forwardedEmailId,
  });
  expect(
    emailEventStats.find(({ userAccountId }: { userAccountId: number }) => userAccountId === wren),
  ).toMatchObject({
    noSendReason: 'suppress-unsubscribe',
  });
});
