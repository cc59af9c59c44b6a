import { localCaptchaToken } from '@common/captcha-token';
import { isMailAddress } from '@common/mail-address';
import { parseMultipartForm } from '../form-parts';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { safeName, sendLetterToAddress, type LetterTemplate } from '../letters';
import { areaState, type World } from '../world';
import { externalPage } from './outside-page';

const MAX_FORECAST_BYTES = 2_000_000;
const forecastFolder = '/static/fundraising/hearthwick/forecast/';

const forecastLetter: LetterTemplate<{ name: string; club: string; total: string; link: string }> = {
  en: ({ name, club, total, link }) => ({
    subject: 'Your fundraising forecast',
    text: `Hello ${name}, ${club} could raise ${total} a season. Here’s how: ${link}`,
  }),
  es: ({ name, club, total, link }) => ({
    subject: 'Tu previsión de ingresos',
    text: `Hola, ${name}: ${club} podría recaudar ${total} por temporada. Aquí ves cómo: ${link}`,
  }),
};

/** The forecasts that were sent to clubs, by file name. */
const forecastsOf = areaState(() => new Map<string, Buffer>());

export const forecastPaths = (world: World): Paths => ({
  'POST /CP/Forecast.do': async ({ body, language }) => {
    const parts = await parseMultipartForm(body);
    const field = (name: string) => String(parts.get(name) ?? '');
    refuseUnless(
      field('recaptchaToken') === localCaptchaToken('SendOneTimeLogin'),
      'We couldn’t check that you’re a person. Please try again.',
    );
    refuseUnless(isMailAddress(field('email')), 'This isn’t a valid email address');
    const file = parts.get('uploadFile');
    refuseUnless(
      file instanceof Blob && file.size > 0 && file.size < MAX_FORECAST_BYTES,
      'The forecast is missing',
    );
    const name = field('fileName');
    const forecasts = forecastsOf(world);
    refuseUnless(/^[\w-]+\.pdf$/.test(name) && !forecasts.has(name), 'This isn’t a forecast');
    const content = Buffer.from(await file.arrayBuffer());
    refuseUnless(content.subarray(0, 5).toString('latin1') === '%PDF-', 'This isn’t a forecast');
    const { firstName = '', clubName = '', total = '' } = parseTextFields(field('dataMap'));
    refuseUnless(/^\D{0,3}[\d.,\s]{1,15}\D{0,3}$/.test(total), 'This isn’t a forecast');
    const values = {
      name: safeName(firstName),
      club: safeName(clubName),
      total,
      link: `${world.origin}${forecastFolder}${name}`,
    };
    const sender = { world, club: '', userId: 0 };
    const isSent = sendLetterToAddress(sender, field('email'), language, forecastLetter, values);
    refuseUnless(
      isSent,
      'We’ve already sent several emails to this address today. Please try again tomorrow.',
    );
    forecasts.set(name, content);
    return 'sent';
  },
  [`GET ${forecastFolder}` as const]: ({ subpath }) => {
    const file = forecastsOf(world).get(subpath);
    refuseUnless(file, 'We can’t find this forecast');
    return new FileResponse('application/pdf', file);
  },
  'GET /static/fundraising/hearthwick': () =>
    externalPage('The Hearthwick project', 'It helps clubs to pay for what they need by themselves.', [
      'Pizza nights in the clubhouse, a giving shop, a lottery, and a share of what members buy anyway.',
    ]),
});

function parseTextFields(text: string): Partial<Record<string, string>> {
  try {
    const fields: unknown = JSON.parse(text);
    const entries = Object.entries(fields && typeof fields === 'object' ? fields : {});
    return Object.fromEntries(entries.map(([name, value]) => [name, String(value)]));
  } catch {
    return {};
  }
}
