/*
 * Takes a fundraising forecast as an uploaded PDF, mails a link to it to the address in the form,
 * and serves the PDF under that link. The POST handler checks the form, sends the letter and only
 * then stores the file in a map, where the GET handler looks it up by file name. A separate path
 * shows a short page about the project.
 */
import { localCaptchaToken } from '@common/captcha-token';
import { isMailAddress } from '@common/mail-address';
import { areaState } from '../area-state';
import { parseMultipartForm } from '../form-parts';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { safeName, sendLetterToAddress, type LetterTemplate } from '../letters';
import type { World } from '../world';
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
    // A field that is missing from the form becomes an empty text, so the checks below refuse it
    // like a blank one.
    const field = (name: string) => String(parts.get(name) ?? '');
    refuseUnless(
      field('recaptchaToken') === localCaptchaToken('SendOneTimeLogin'),
      'We couldn’t check that you’re a person. Please try again.',
    );
    refuseUnless(isMailAddress(field('email')), 'This isn’t a valid email address');
    const content = await readPdf(parts.get('uploadFile'));

    const fileName = field('fileName');
    const forecasts = forecastsOf(world);
    // A name that is already in the map is refused, so a mailed link keeps leading to the same
    // PDF. Nothing is awaited between this check and `forecasts.set`, so two requests can’t both
    // take one name.
    const isNewFileName = /^[\w-]+\.pdf$/.test(fileName) && !forecasts.has(fileName);
    const { firstName = '', clubName = '', total = '' } = parseTextFields(field('dataMap'));
    // Up to three other characters may stand on each side of the number: "€ 12,500" passes, but
    // "about 12,500" doesn’t. An empty total fails too, which also refuses an unreadable
    // `dataMap`.
    const isAmount = /^\D{0,3}[\d.,\s]{1,15}\D{0,3}$/.test(total);
    refuseUnless(isNewFileName && isAmount, 'This isn’t a forecast');
    const isSent = sendLetterToAddress(
      { world, club: '', userId: 0 },
      field('email'),
      language,
      forecastLetter,
      {
        name: safeName(firstName),
        club: safeName(clubName),
        total,
        link: `${world.origin}${forecastFolder}${fileName}`,
      },
    );
    refuseUnless(
      isSent,
      'We’ve already sent several emails to this address today. Please try again tomorrow.',
    );
    // A refused letter never gets here, so the same file name can be sent again later.
    forecasts.set(fileName, content);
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

/** Reads a JSON object whose values are texts. If the text is anything else, returns an empty object. */
function parseTextFields(json: string): Partial<Record<string, string>> {
  try {
    const parsed: unknown = JSON.parse(json);
    const isObject = parsed && typeof parsed === 'object';
    const entries = isObject ? Object.entries(parsed) : [];
    // Numbers become texts, such as 12500 to "12500". A null becomes "null", so the caller’s
    // defaults only replace missing names.
    return Object.fromEntries(entries.map(([name, value]) => [name, String(value)]));
  } catch {
    return {};
  }
}

async function readPdf(file: File | string | null): Promise<Buffer> {
  // A text, an empty file or one of exactly 2,000,000 bytes is refused before its content is
  // copied.
  const isFile = file instanceof Blob && file.size > 0 && file.size < MAX_FORECAST_BYTES;
  refuseUnless(isFile, 'The forecast is missing');
  const content = Buffer.from(await file.arrayBuffer());
  const isPdf = content.subarray(0, 5).toString('latin1') === '%PDF-';
  refuseUnless(isPdf, 'This isn’t a forecast');
  return content;
}
