import { Environment } from '@common/environment';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import sharp from 'sharp';
import { pdf } from '../demo/pdf';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { safeName, sendLetterToAddress, type LetterTemplate } from '../letters';
import type { World } from '../world';

const guide = [
  'Plan the season before the season plans you. Write down who opens the gate, who washes the shirts and who keeps the money, and give each of them a second.',
  'Say things once, in one place. If the kick-off time stands in the calendar, nobody has to ask for it in three chats.',
  'Collect fees early and in small parts. Most people who owe the club money have simply forgotten.',
  'Show the neighbourhood that you are there: a photo after each match does more than a leaflet.',
  'Ask for an hour, not for a volunteer. Many people have an hour.',
];

const handbookLetter: LetterTemplate<{ name: string; file: string }> = {
  en: ({ name, file }) => ({
    subject: 'Your club handbook',
    text: `Hello ${name}, here’s the guide you asked for: ${file}`,
  }),
  es: ({ name, file }) => ({
    subject: 'Tu manual del club',
    text: `Hola, ${name}: aquí tienes la guía que has pedido: ${file}`,
  }),
};

/** The handbook for volunteers, and a stand-in for the external mailing list of its readers. */
export function handbookPaths(world: World): Paths {
  const links = new Set<string>();
  return {
    'GET /bweb/handbook/BrivelHandbook.pdf': () =>
      new FileResponse('application/pdf', pdf('The Club Management Handbook', guide)),
    'GET /bweb/privacy': () =>
      'This is a local copy of Brivel. What you type here never leaves this computer.',
    'GET /bweb/handbook/images/BrivelHandbookFacebook.png': async () => {
      const cover = await readFile('apps/brivelII/src/assets/gfx/handbook.svg');
      const options = { fit: 'contain', background: '#14503f' } as const;
      return new FileResponse(
        'image/png',
        await sharp(cover, { density: 200 }).resize(1200, 630, options).png().toBuffer(),
      );
    },
    'POST /outside/mailing-list/t/getsecuresubscribelink': ({ fields }) => {
      refuseUnless(fields['data'] === Environment.mailingList.token, 'There is no such list');
      const link = randomUUID();
      links.add(link);
      return `${world.origin}/outside/mailing-list/t/subscribe/${link}`;
    },
    'POST /outside/mailing-list/t/subscribe/': ({ fields, rest, language }) => {
      refuseUnless(links.delete(rest), 'This link has already been used');
      const { 'cm-name': name = '', 'cm-yhciul-yhciul': email = '' } = fields;
      const file = `${world.origin}/bweb/handbook/BrivelHandbook.pdf`;
      const sender = { world, club: '', userId: 0 };
      const isSent = sendLetterToAddress(sender, email, language, handbookLetter, {
        name: safeName(name),
        file,
      });
      refuseUnless(isSent, 'This address has had several emails today');
      return 'You have successfully subscribed.';
    },
  };
}
