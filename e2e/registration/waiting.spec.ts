import { expect, test } from '../journey';
import { makeClub } from '../new-club';

test.use({ as: 'Íñigo Etxeberria', club: 'saltmarsh' });

test('an administrator lets in who waits, and they hear of it at once', async ({ page, pageOf }) => {
  await page.goto('/club/waiting');
  await page.getByLabel('Your message to the club').fill('I can bring a ball.');
  await page.getByRole('button', { name: 'Send request' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();

  const admin = await pageOf('Gwenllian Prys-Abercrombie', 'saltmarsh');
  await admin.goto('/app/notifications/waiting');
  const request = admin.locator('article', { hasText: 'Íñigo Etxeberria' });
  await expect(request).toContainText('I can bring a ball.');
  await request.getByRole('button', { name: 'Let in' }).click();
  await expect(request).toContainText('Íñigo is in');
  await expect(request.getByRole('button', { name: 'Let in' })).toBeHidden();

  await expect(page.getByRole('heading', { name: 'You are in!' })).toBeVisible();
  await page.getByRole('button', { name: 'Enter the club' }).click();
  await expect(page).toHaveURL(/dashboard/);
});

test.describe('in a club that was made today', () => {
  test.use({ as: '' });

  test('its founder hears at once who stands at the door', async ({ page, pageOf, server }) => {
    const club = await makeClub(server.world);
    for (const member of server.world.members(club)) {
      if (!member.administrator) server.world.leave(club, member.userAccountId);
    }
    const founder = await pageOf('Marta López', club);
    await founder.goto('/app/dashboard');
    await expect(founder.getByRole('heading', { name: /Welcome to Brivel/ })).toBeVisible();

    const child = { firstName: 'Leo', lastName: 'Ruiz', email: '', mobileNumber: '', address: {} };
    const mother = { ...child, firstName: 'Ana', email: 'ana@people.example' };
    const registration = { uuid: crypto.randomUUID(), club, players: [child], guardians: [mother] };
    const registrationLabelIds = server.world.teamsOf(club).map(({ teamId }) => teamId);
    for (const person of [child, mother]) Object.assign(person, { registrationLabelIds });
    const answer = await page.request.post('/brivel/Club/SaveRegistration.do', {
      form: { registration: JSON.stringify(registration) },
    });
    expect(answer.ok()).toBe(true);

    await expect(founder.getByRole('heading', { name: 'One person waits to be let in' })).toBeVisible();
    await expect(founder.getByRole('tab', { name: /Notifications.*1/ })).toBeVisible();
  });
});
