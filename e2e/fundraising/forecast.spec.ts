/*
 * Follows two ways to raise money from the first form to the email that results. A visitor fills
 * in the forecast, and the test downloads the PDF to which the letter links. In the British club,
 * two people use separate pages: the administrator enters the charity number first, and then a
 * parent pays with a donation and declares Gift Aid. Both tests look for the letter in the outbox
 * of the test server.
 */
import { expect, test } from '../journey';

test('a visitor sees how much their club could raise, and gets the forecast by email', async ({
  page,
  server,
}) => {
  await page.goto('/fundraising/forecast');
  await page.getByLabel('No. of Members').fill('100');
  await page.getByRole('radio', { name: 'Yes' }).click();
  // The options open in a popover outside the select, so look for the sport there.
  const choose = async (sport: string) => {
    await page.locator('ion-select').click();
    await page.locator('ion-popover').getByText(sport, { exact: true }).click();
  };
  // Go through Other first, which asks for the name of the sport, to check that the choice can
  // still be changed afterwards.
  await choose('Other');
  await expect(page.getByLabel('Which sport?')).toBeVisible();
  await choose('Football');
  await expect(page.getByText('£5,058')).toBeVisible();
  await page.getByLabel('Club Name*').fill('Tern Point');
  await page.getByLabel('Your Name*').fill('Ana Ruiz');
  await page.getByLabel('Email*').fill('ana@club.example');
  await page.getByRole('button', { name: 'Get my forecast' }).click();
  await expect(page.getByText('Thanks for your submission!')).toBeVisible();
  const letter = server.world.outbox.letters.find(({ to }) => to === 'ana@club.example');
  // Take the address from the text: it starts with http, contains no white space and ends with
  // .pdf.
  const [link = ''] = /http\S+\.pdf/.exec(letter?.text ?? '') ?? [];
  expect((await page.request.get(link)).headers()['content-type']).toBe('application/pdf');
});

test.describe('in a British club', () => {
  test.use({ as: 'Gwenllian Prys-Abercrombie', club: 'saltmarsh' });

  test('a parent adds Gift Aid to a donation after an administrator has entered the club’s charity number', async ({
    page,
    pageOf,
    server,
  }) => {
    await page.goto('/app/manage/swiftAid/club');
    await page.getByLabel('Charity ID / HMRC code').fill('AB12345');
    await page.getByRole('button', { name: 'Update Charity ID / HMRC code' }).click();
    await expect(page.getByText('Authorised: Gift Aid can be claimed')).toBeVisible();

    // Open the parent's page only now, after the club is authorised, so that the payment can offer
    // Gift Aid.
    const noor = await pageOf('Noor Haddad', 'saltmarsh');
    await noor.goto('/app/payments');
    await noor.getByRole('button', { name: 'Pay now' }).first().click();
    await noor.getByText('Add', { exact: true }).click();
    await noor.getByRole('textbox', { name: 'DONATION NAME' }).fill('From Sami’s grandmother');
    await noor.getByRole('button', { name: 'Add donation' }).click();
    await noor.getByRole('button', { name: 'Pay', exact: true }).click();
    await noor.getByRole('button', { name: 'By card', exact: true }).click();
    await noor
      .getByRole('button', { name: /^Pay £/ })
      .last()
      .click();
    await noor.getByText('Yes, add Gift Aid').click();
    await noor.getByText('This is my own money').click();
    // Two of the three statements aren't enough: the button stays disabled until the third is
    // ticked as well.
    await expect(noor.getByRole('button', { name: 'Confirm', exact: true })).toBeDisabled();
    await noor.getByText('not made as part of a sweepstake').click();
    await noor.getByRole('button', { name: 'Confirm', exact: true }).click();
    // The company that claims the Gift Aid sends an email to the treasurer.
    const claims = () => server.world.outbox.letters.filter(({ subject }) => subject.startsWith('Gift Aid'));
    // The letter may arrive some time after the click, so poll the outbox.
    await expect.poll(() => claims().map(({ to }) => to)).toContain(server.world.personNamed('Bo Li').email);
    await noor.locator('ion-segment-button', { hasText: 'History' }).click();
    await expect(noor.getByText('From Sami’s grandmother')).toBeVisible();
  });
});
