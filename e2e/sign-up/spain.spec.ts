/*
 * Uses the app as a club founder and a mother in Spain would, and checks the Spanish texts,
 * prices, files and letters. One test creates the club through the pages. The others call found,
 * which puts such a club straight into the server's world, and then open a page as Lucía with
 * pageOf. They have to do it in this order, because her account doesn't exist before. Letters are
 * read from the server's outbox with lettersTo, and top finds the dialog that a step has opened.
 */
import { localCaptchaToken } from '@common/captcha-token';
import type { Locator, Page } from '@playwright/test';
import { readFile } from 'node:fs/promises';
import { storeUserAction } from '../../apps/server/src/sign-up/marks';
import { newClubPaths } from '../../apps/server/src/sign-up/new-clubs';
import type { World } from '../../apps/server/src/world';
import { expect, test } from '../journey';
import { closePaymentsMenuWheneverItOpens, markTourAsStarted } from '../new-club';
import { lastLoginCode } from '../sign-in';

/** The settings of a browser in Spain. */
const spanish = { reducedMotion: 'reduce', locale: 'es-ES', timezoneId: 'Europe/Madrid' } as const;
// No test here chooses a language in the app. The locale of the browser asks for Spanish, and the
// tests find the buttons by their Spanish names.
test.use({ contextOptions: spanish, locale: 'es-ES', timezoneId: 'Europe/Madrid' });

const club = 'rioalberche';
/**
 * Finds English words that were left in a Spanish text. The \b on both sides limits it to whole
 * words, so the "on" in "con" doesn't count, but a single "Hello" is enough.
 */
const english =
  /\b(the|is|due|on|pay|open|your|invites|sign|cancelled|message|join|hello|saturday|january|december)\b/i;

/** Creates Lucía's club with one team, with the same request as the app. */
function found(world: World) {
  const query = new URLSearchParams({
    uuid: crypto.randomUUID(),
    recaptchaToken: localCaptchaToken('PushCreateClub'),
    title: 'CD Río Alberche',
    club,
    teamName: 'Alevín A',
    email: 'lucia@correo.example',
    firstName: 'Lucía',
    lastName: 'Fernández',
    countryCode: 'ES',
    timezone: 'Europe/Madrid',
    sportCodeId: '1011',
  });
  // The handlers of the server are kept by method and path, so the test can call this one
  // directly, without a browser. Lucía's account exists once it returns, and the lines below
  // depend on that.
  const create = newClubPaths(world)['POST /brivel/Club/Create.do'];
  create?.({ query, fields: {}, userId: 0 } as Parameters<typeof create>[0]);
  const lucia = world.personNamed('Lucía Fernández');
  Object.assign(lucia, { gender: 'female', dob: '12/06/1984' });
  // Mark the tips for the first day as seen. Otherwise, they would open by themselves and cover the page.
  storeUserAction(world, lucia.userAccountId, 'openedQuickLinksDayOne');
  markTourAsStarted(world, club);
}

/**
 * Each letter becomes one text with its subject first, so a check covers both. Without letters,
 * the result is an empty list, which join turns into an empty text.
 */
const lettersTo = ({ outbox }: World, address: string) =>
  outbox.letters.filter(({ to }) => to === address).map(({ subject, text }) => `${subject}\n${text}`);

/** The dialog that is open on top of the page. */
const top = (page: Page): Locator => page.locator('ion-modal.show-modal, ion-alert').last();

/**
 * Goes through the first steps of the form for a product and stops at the price, where the tests
 * start to differ.
 */
async function startMembership(page: Page, name: string) {
  await page.goto('/app/manage/products');
  await page.getByRole('button', { name: 'Crear producto' }).first().click();
  await page
    .getByRole('button', { name: /^Cuota de socio/ })
    .last()
    .click();
  await page.getByLabel('Nombre del producto').fill(name);
  await page.getByRole('button', { name: 'Siguiente' }).last().click();
}

/** Creates a membership for 120 € that everybody in the team needs. */
async function makeMembership(page: Page) {
  await startMembership(page, 'Cuota infantil');
  await page.getByLabel('Precio (€)').fill('120');
  await page.getByRole('button', { name: 'Siguiente' }).last().click();
  await page.getByRole('button', { name: 'Elegir equipos' }).click();
  await page.getByText('Disponible para').last().click();
  await top(page).getByRole('checkbox', { name: 'Alevín A' }).click();
  await top(page).getByRole('button', { name: 'Listo' }).click();
  await page.getByRole('switch', { name: 'Obligatorio en el equipo' }).click();
  await page.getByRole('button', { name: 'Confirmar' }).click();
  // The page of products has a button with this name too, the one that startMembership clicks
  // first, so take the last one here.
  await page.getByRole('button', { name: 'Crear producto' }).last().click();
  // Wait for the finished product. A caller may go to another page right after this, which could
  // interrupt the saving.
  await expect(page.getByText('120 € · Sin descuentos')).toBeVisible();
}

test.beforeEach(closePaymentsMenuWheneverItOpens);

test('a Spanish founder creates her club in Spanish', async ({ page, server }) => {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Crear un club' }).first().click();
  await page.getByLabel('Correo electrónico').fill('lucia@correo.example');
  await page.getByRole('button', { name: 'Registrarme' }).click();
  await page.getByRole('button', { name: 'Vale' }).click();
  await expect(page.getByLabel('Carácter 1')).toBeFocused();
  await page.keyboard.type(lastLoginCode(server, 'lucia@correo.example'));
  await page.getByLabel('Nombre').fill('Lucía');
  await page.getByLabel('Apellidos').fill('Fernández');
  await page.getByRole('button', { name: /^País/ }).click();
  await page.getByRole('searchbox', { name: 'Buscar' }).fill('Esp');
  await page.getByRole('button', { name: 'España' }).click();
  // The country chosen above also has to set the country of the phone number, so that the number
  // can be typed without +34.
  await expect(page.locator('app-phone-input select')).toHaveValue('ES');
  await page.getByRole('textbox', { name: 'Teléfono' }).fill('612 345 678');
  const next = page.getByRole('button', { name: 'Siguiente', exact: true });
  await next.click();
  await page.getByRole('radio', { name: /^Club/ }).click();
  await next.click();
  await page.getByLabel('Nombre', { exact: true }).fill('CD Río Alberche');
  await page.getByRole('radio', { name: 'Fútbol' }).click();
  await page
    .getByRole('button', { name: /^Crear/ })
    .last()
    .click();
  // This second code has 6 digits. Wait for its last box, so that the typing goes into this form
  // and not into the previous page.
  await expect(page.getByLabel('Carácter 6')).toBeVisible();
  await page.keyboard.type(/\d{6}/.exec(server.world.outbox.letters.at(-1)?.text ?? '')?.[0] ?? '');
  await page.getByLabel('NOMBRE DEL EQUIPO').first().fill('Alevín A');
  await next.click();
  await page.getByRole('button', { name: 'Copiar enlace' }).click();
  await next.click();
  await page.getByRole('radio', { name: 'Colores 5', exact: true }).click();
  await next.click();
  await page.getByRole('button', { name: 'Conectar con Stripe' }).click();
  await expect(page.getByText('Todas las transacciones serán en EUR')).toBeVisible();
  await expect(page.getByLabel('PAÍS DEL TITULAR')).toHaveValue('España');
});

test('a Spanish founder enters a price with a point for thousands', async ({ server, pageOf }) => {
  found(server.world);
  const page = await pageOf('Lucía Fernández', club);
  await startMembership(page, 'Patrocinio');
  const price = page.getByLabel('Precio (€)');
  // In Spain, the comma starts the decimals and the point groups the thousands. So 1.200 means one
  // thousand two hundred, and reading it as 1.2 would make the product far too cheap.
  for (const [typed, shown] of [
    ['180,5', '180,50'],
    ['1.200,50', '1200,50'],
    ['1.200', '1200,00'],
  ] as const) {
    await price.fill(typed);
    await price.blur();
    // The field may show 1.200,50 or 1200,50. Removing the point turns both into 1200,50, so
    // either one passes.
    await expect.poll(async () => (await price.inputValue()).replace('.', '')).toBe(shown);
  }
});

test('a Spanish founder looks at the instalments, and the price stays the same', async ({
  server,
  pageOf,
}) => {
  found(server.world);
  const page = await pageOf('Lucía Fernández', club);
  await startMembership(page, 'Cuota infantil');
  await page.getByLabel('Precio (€)').fill('120');
  await page.locator('ion-segment-button', { hasText: 'Plazos' }).click();
  await expect(page.getByLabel('Número de plazos')).toBeVisible();
  await page.locator('ion-segment-button', { hasText: 'Pago único' }).click();
  // The price was typed as 120. After the switch to instalments and back, it has to be the same
  // amount, neither empty nor divided.
  await expect(page.getByLabel('Precio (€)')).toHaveValue('120,00');
  await expect(page.getByRole('switch', { name: 'Recargo por tarjeta' })).not.toBeChecked();
});

test('a Spanish mother registers her son, and the club sees her address', async ({
  page,
  server,
  pageOf,
}) => {
  found(server.world);
  await page.goto(`/club/register/${club}`);
  await page.getByRole('button', { name: 'Leer los términos' }).click();
  // A soft check marks the test as failed but lets it go on, so one text left in English doesn't
  // hide problems in the later steps.
  await expect.soft(top(page).getByText('What you can expect from us')).toHaveCount(0);
  await top(page).getByRole('button', { name: 'Cerrar' }).click();
  await page.locator('ion-checkbox').click();
  await page.getByRole('button', { name: 'Continuar' }).click();
  await page.getByRole('button', { name: /^Inscribo a un menor/ }).click();
  await page.getByLabel(/^Nombre/).fill('Marta');
  await page.getByLabel(/^Apellidos/).fill('Sánchez Ruiz');
  await page.getByLabel(/^Correo/).fill('marta@correo.example');
  const next = page.getByRole('button', { name: 'Siguiente' });
  await next.click();
  await page.getByLabel(/^Relación/).fill('Madre');
  await page.getByLabel('Código postal').fill('45600');
  await page.getByLabel('Dirección, línea 1').fill('Calle Mayor, 12');
  await page.getByLabel('Localidad').fill('Talavera de la Reina');
  await next.click();
  // Wait for the step about the child. It repeats labels of the parent's step, such as Nombre, and
  // last() would pick the parent's field if the new ones weren't there yet.
  await expect(page.getByRole('heading', { name: '¿Quién va a jugar?' })).toBeVisible();
  await page
    .getByLabel(/^Nombre/)
    .last()
    .fill('Leo');
  await page
    .getByLabel(/^Apellidos/)
    .last()
    .fill('Vidal Sánchez');
  await page.getByLabel('Día', { exact: true }).last().selectOption('4');
  // An option is found by its value or its text, so this also needs the months to be offered in
  // Spanish.
  await page.getByLabel('Mes', { exact: true }).last().selectOption('mayo');
  await page.getByLabel('Año', { exact: true }).last().selectOption('2015');
  await page.locator('ion-select', { hasText: 'Sección o equipo' }).last().click();
  await page.getByRole('checkbox', { name: 'Alevín A' }).click();
  await expect.soft(top(page).getByRole('button', { name: 'Cancelar' })).toBeVisible();
  await top(page).getByRole('button').last().click();
  await next.click();
  await page.getByRole('button', { name: 'Confirmar' }).click();
  await expect(page.getByRole('heading', { name: 'Sala de espera' })).toBeVisible();

  const lucia = await pageOf('Lucía Fernández', club);
  // The address belongs to Marta, who filled in the form, so the club looks at her contact and not
  // at Leo's.
  const { userAccountId } = server.world.personNamed('Marta Sánchez Ruiz');
  await lucia.goto(`/app/contacts/open/${userAccountId}`);
  await expect(lucia.getByRole('heading', { name: 'Marta Sánchez Ruiz' })).toBeVisible();
  await expect(lucia.getByText('Calle Mayor, 12')).toBeVisible();
});

test('a Spanish founder gets from the tip about the website to the website', async ({ server, pageOf }) => {
  found(server.world);
  const page = await pageOf('Lucía Fernández', club);
  await page.goto('/app/dashboard');
  await page.getByRole('button', { name: /Lleva tu club a la web/ }).click();
  await page.getByRole('button', { name: 'Ir a la web' }).click();
  await expect(page.getByRole('heading', { name: 'Una web para tu club' })).toBeVisible();
});

test.describe('a Spanish founder in a wide window @wide', () => {
  test.skip(({ isMobile }) => isMobile, 'Tables need a wide window.');

  test('imports a Spanish list of members, who get Spanish invitations', async ({ server, pageOf }) => {
    found(server.world);
    const page = await pageOf('Lucía Fernández', club);
    await page.goto('/app/manage/md/membersCenter');
    await page.getByRole('button', { name: 'Importar contactos' }).click();
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: 'Elegir un archivo' }).click();
    // The letters for the sex are Spanish: H is hombre and M is mujer. An English reading would
    // make Ana María male, and the checks below would show it. One mobile number has spaces and
    // the other has none.
    const rows = [
      'Nombre;Apellidos;Correo electrónico;Móvil;Fecha de nacimiento;Sexo',
      'Íñigo;Muñoz Peña;inigo@correo.example;611 22 33 44;05/03/2015;H',
      'Ana María;García López;ana@correo.example;633445566;01/02/1988;M',
    ];
    // In latin1, ñ is the single byte 0xF1, which isn't valid UTF-8 in these names. The import has
    // to notice the encoding, or the search for Íñigo Muñoz Peña below finds nobody.
    const buffer = Buffer.from(rows.join('\r\n'), 'latin1');
    await (await chooser).setFiles([{ name: 'socios.csv', mimeType: 'text/csv', buffer }]);
    // Both people still arrive in the club, so the row that is removed here is the one with the
    // headings.
    await page.locator('ion-alert').getByRole('button', { name: 'Eliminar la fila' }).click();
    await page.locator('ion-modal.show-modal ion-toggle').click();
    await page.getByRole('button', { name: 'Completar la importación' }).click();
    await top(page).getByRole('button', { name: 'Alevín A' }).click();
    await page.locator('ion-alert').getByRole('button', { name: 'Continuar' }).click();
    // The import goes on after the last click. Once the invitation is there, the accounts can be
    // read without waiting.
    await expect.poll(() => lettersTo(server.world, 'ana@correo.example')).toHaveLength(1);
    // The spaces are dropped and the prefix of Spain is added: 611 22 33 44 becomes +34611223344.
    expect(server.world.personNamed('Íñigo Muñoz Peña').mobiles[0]?.number).toBe('+34611223344');
    expect.soft(server.world.personNamed('Ana María García López').gender).toBe('female');
    expect.soft(server.world.personNamed('Íñigo Muñoz Peña').gender).toBe('male');
    expect.soft(lettersTo(server.world, 'ana@correo.example').join()).not.toMatch(english);
  });

  test('sees who has paid', async ({ server, pageOf }) => {
    found(server.world);
    const { world } = server;
    const pablo = world.addAccount({
      firstName: 'Pablo',
      lastName: 'Gómez Alba',
      email: 'pablo@correo.example',
    });
    const team = world.teamsOf(club).find(({ name }) => name === 'Alevín A');
    // The result of joinClub is what assignToTeam needs, so Pablo joins the club first and then
    // the team. As a member of the team, he is expected to pay for the product that makeMembership
    // creates for it.
    world.assignToTeam(world.joinClub(club, pablo.userAccountId), team!.teamId, 'Player');
    const page = await pageOf('Lucía Fernández', club);
    await makeMembership(page);

    await page.goto(`/app/teamPayments/md/memberships/${team!.teamId}`);
    await expect(page.getByText('Pablo Gómez Alba')).toBeVisible();
    // A missing date that is treated as 0 would be shown as a day in 1970.
    await expect.soft(page.getByText('1970')).toHaveCount(0);

    await page.goto('/app/manage/md/paymentCenter/memberships');
    await expect(page.getByText('Pablo Gómez Alba').last()).toBeVisible();
    // A check for absence passes at once. Without this pause, it would miss a message that shows
    // up only after the data has loaded.
    await page.waitForTimeout(1500);
    await expect(page.getByText('No hay secciones del club')).toHaveCount(0);
    const download = page.waitForEvent('download');
    await page.getByText('Descargar la tabla').click();
    // The s flag lets the dot match line breaks, so the headings and the amount can be on
    // different lines. The semicolon separates the columns, which leaves the comma free for the
    // decimals in 0,00.
    expect(await readFile(await (await download).path(), 'utf8')).toMatch(/Nombre;Equipos.*0,00/s);
  });

  test('cancels a training session, and the members get a Spanish email', async ({ server, pageOf }) => {
    found(server.world);
    const { world } = server;
    const pablo = world.addAccount({
      firstName: 'Pablo',
      lastName: 'Gómez Alba',
      email: 'pablo@correo.example',
    });
    const team = world.teamsOf(club).find(({ name }) => name === 'Alevín A');
    world.assignToTeam(world.joinClub(club, pablo.userAccountId), team!.teamId, 'Player');
    const page = await pageOf('Lucía Fernández', club);
    await page.goto('/app/events');
    await page.getByRole('button', { name: 'Añadir evento' }).first().click();
    await page
      .getByRole('button', { name: /^Entrenamiento/ })
      .last()
      .click();
    // The club has only one team, so the form has already selected it.
    await expect(page.getByRole('button', { name: 'Equipos Alevín A' })).toBeVisible();
    await page.getByLabel('Título').fill('Entreno de porteros');
    await page.getByRole('button', { name: 'Listo', exact: true }).click();
    await page.getByRole('button', { name: 'Guardar', exact: true }).click();
    await page
      .getByRole('link', { name: /Entreno de porteros/ })
      .first()
      .click();
    await page.getByRole('button', { name: 'Más opciones' }).click();
    await page.getByRole('button', { name: 'Editar el evento' }).click();
    await page.getByRole('button', { name: 'Cancelar el entrenamiento' }).click();
    await page.locator('ion-alert textarea').fill('El campo está helado');
    await page.locator('ion-alert').getByRole('button', { name: 'Confirmar' }).click();
    // Without a letter, the text is empty and the poll goes on. The reason that Lucía typed shows
    // that this is the letter about the cancelled session.
    await expect
      .poll(() => lettersTo(world, 'pablo@correo.example').join())
      .toContain('El campo está helado');
    expect(lettersTo(world, 'pablo@correo.example').join()).not.toMatch(english);
  });
});
