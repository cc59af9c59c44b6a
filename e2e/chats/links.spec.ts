import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a member follows links in messages to join a team and to see their payments', async ({
  page,
  server,
}) => {
  const { world } = server;
  const [noor, administrator] = ['Noor Haddad', 'Gwenllian Prys-Abercrombie'].map(
    (name) => world.personNamed(name).userAccountId,
  ) as [number, number];
  const place = new Set(world.membership('saltmarsh', noor)?.roles.map(({ teamId }) => teamId));
  const team = world.teamsOf('saltmarsh').find(({ teamId, parentId }) => parentId && !place.has(teamId));
  const chats = chatsOf(world);
  const chat = chats.startChat('saltmarsh', [noor, administrator], { title: 'Links' });
  const link = (target: string, text: string) =>
    chats.addMessage(chat, {
      userAccountId: administrator,
      message: `<a class="internalLink" data-link="${target}">${text}</a>`,
    });
  link(`join:team:${team?.teamId}`, 'Join the team');
  link('settings:paymentsDue', 'See your payments');

  await page.goto(`/app/chats/open/${chat.record.conversationId}`);
  await page.getByRole('link', { name: 'Join the team' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
  await expect.poll(() => server.received('labelUser').length).toBe(1);
  await expect
    .poll(() => world.membership('saltmarsh', noor)?.roles.some(({ teamId }) => teamId === team?.teamId))
    .toBe(true);

  await page.goto(`/app/chats/open/${chat.record.conversationId}`);
  await page.getByRole('link', { name: 'See your payments' }).click();
  await expect(page).toHaveURL(/payments/);
});
