import { humanToken } from '@common/human-token';
import { File, insist, type Paths } from '../handlers';
import { areaState, type World } from '../world';
import { outsidePage } from './outside-page';

const LARGEST = 2_000_000;

/** Forecasts that clubs had mailed to them, by the names of their files. */
const forecastsOf = areaState(() => new Map<string, Buffer>());

export const forecastPaths = (world: World): Paths => ({
  'POST /CP/Forecast.do': async ({ body }) => {
    const boundary = body.subarray(2, body.indexOf('\r\n')).toString();
    const headers = { 'content-type': `multipart/form-data; boundary=${boundary}` };
    const parts = await new Response(new Uint8Array(body), { headers }).formData();
    const field = (name: string) => String(parts.get(name) ?? '');
    insist(field('recaptchaToken') === humanToken('SendOneTimeLogin'), 'This does not look like a person');
    insist(/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(field('email')), 'This is no e-mail address');
    const file = parts.get('uploadFile');
    insist(file instanceof Blob && file.size > 0 && file.size < LARGEST, 'There is no forecast');
    const name = field('fileName');
    insist(/^[\w-]+\.pdf$/.test(name), 'This is no forecast');
    forecastsOf(world).set(name, Buffer.from(await file.arrayBuffer()));
    const { firstName, clubName, total, linkUrl } = JSON.parse(field('dataMap')) as Record<string, string>;
    const text = `Hello ${firstName}, ${clubName} could raise ${total} a season. Here is how: ${linkUrl}`;
    world.outbox.mail(field('email'), 'Your fundraising forecast', text);
    return 'sent';
  },
  'GET /static/fundraising/hearthwick/forecast/': ({ rest }) => {
    const file = forecastsOf(world).get(rest);
    insist(file, 'There is no such forecast');
    return new File('application/pdf', file);
  },
  'GET /static/fundraising/hearthwick': () =>
    outsidePage('The Hearthwick project', 'It helps clubs to pay for what they need by themselves.', [
      'Pizza nights in the clubhouse, a giving shop, a lottery, and a share of what members buy anyway.',
    ]),
});
