/*
 * Follows links inside chat messages that lead to actions in the app instead of web pages. The
 * test writes two such messages on the server, then clicks them as the mother. The first result is
 * checked in the server's data, the second by the address of the page.
 */
import { chatsOf } from '../../apps/server/src/chats/state';
import { expect, test } from '../journey';

test.use({ as: 'Noor Haddad', club: 'saltmarsh' });

test('a mother follows links in messages to let her son join a team and to see her payments', async ({
  page,
  server,
}) => {
  const { world } = server;
  // The cast turns the mapped array into a pair of numbers, so the ids need no further checks
  // below.
  const [noor, administrator] = ['Noor Haddad', 'Gwenllian Prys-Abercrombie'].map(
    (name) => world.personNamed(name).userAccountId,
  ) as [number, number];
  const team = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 14 Herons');
  const chats = chatsOf(world);
  const chat = chats.startChat('saltmarsh', [noor, administrator], { title: 'Links' });
  // Writes a message whose whole content is one internal link. The data-link attribute holds the
  // target as words separated by colons.
  const link = (target: string, text: string) =>
    chats.addMessage(chat, {
      userAccountId: administrator,
      message: `<a class="internalLink" data-link="${target}">${text}</a>`,
    });
  link(`join:team:${team?.teamId}`, 'Join the team');
  link('settings:paymentsDue', 'See your payments');

  await page.goto(`/app/chats/open/${chat.record.conversationId}`);
  await page.getByRole('link', { name: 'Join the team' }).click();
  await page.getByRole('radio', { name: 'Sami Haddad' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Yes' }).click();
  // Names the person's roles in this team alone. Roles elsewhere are ignored, and somebody without
  // a membership gets an empty list.
  const rolesInTeam = (userAccountId: number) => {
    const roles = world.membership('saltmarsh', userAccountId)?.roles ?? [];
    return roles.filter(({ teamId }) => teamId === team?.teamId).map(({ name }) => name);
  };
  // Polls because the roles change only after the server has handled the request. The son joins as
  // a player, and his mother becomes a guardian in the same team.
  await expect.poll(() => rolesInTeam(world.personNamed('Sami Haddad').userAccountId)).toEqual(['Player']);
  await expect.poll(() => rolesInTeam(noor)).toEqual(['Guardian']);

  // Returns to the chat for the second link, wherever the first one has led.
  await page.goto(`/app/chats/open/${chat.record.conversationId}`);
  await page.getByRole('link', { name: 'See your payments' }).click();
  await expect(page).toHaveURL(/payments/);
});
