/*
 * Serves a guide for clubs as a PDF, with a preview image and a privacy text, and plays the
 * mailing list through which readers ask for it. Subscribing takes two requests in order: the
 * first must carry the list’s token and returns a link with a fresh id, and the second goes to
 * that link, uses up the id and mails the address of the PDF. The two share a set of ids that
 * lives in memory, one for each call of `handbookPaths`.
 */
import { Environment } from '@common/environment';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import sharp from 'sharp';
import { createPdf } from '../demo/pdf';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { safeName, sendLetterToAddress, type LetterTemplate } from '../letters';
import type { World } from '../world';

const handbookParagraphs = [
  'Plan the season before it starts. Write down who opens the gate, who washes the shirts and who looks after the money, and find a stand-in for each of them.',
  'Say things once, in one place. If the kick-off time is in the calendar, nobody has to ask for it in three chats.',
  'Collect fees early and in small amounts. Most people who owe the club money have simply forgotten.',
  'Let the neighbourhood know you’re there: a photo after each match does more than a leaflet.',
  'Ask people for an hour, not for a whole season. Most people can spare an hour.',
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
  const unusedLinkIds = new Set<string>();
  return {
    'GET /bweb/handbook/BrivelHandbook.pdf': () =>
      new FileResponse('application/pdf', createPdf('The Club Management Handbook', handbookParagraphs)),
    'GET /bweb/privacy': () => 'This is a local copy of Brivel. Nothing you type here leaves this computer.',
    'GET /bweb/handbook/images/BrivelHandbookFacebook.png': async () => {
      // The path is relative, so the server has to be started from the folder that contains
      // `apps`.
      const cover = await readFile('apps/brivelII/src/assets/gfx/handbook.svg');
      // The density applies while the SVG is turned into pixels, before the resizing. With
      // `contain`, nothing is cut off and the background fills the rest: a square cover becomes
      // 630 × 630, with 285 pixels of green on either side.
      const previewImage = await sharp(cover, { density: 200 })
        .resize(1200, 630, { fit: 'contain', background: '#14503f' })
        .png()
        .toBuffer();
      return new FileResponse('image/png', previewImage);
    },
    'POST /outside/mailing-list/t/getsecuresubscribelink': ({ fields }) => {
      refuseUnless(fields['data'] === Environment.mailingList.token, 'We can’t find this list');
      const linkId = randomUUID();
      unusedLinkIds.add(linkId);
      return `${world.origin}/outside/mailing-list/t/subscribe/${linkId}`;
    },
    'POST /outside/mailing-list/t/subscribe/': ({ fields, subpath, language }) => {
      // `delete` returns true only if the id was still in the set, so checking and using up the
      // link are a single step. An id that was never issued is refused like a used one.
      const isLinkUnused = unusedLinkIds.delete(subpath);
      refuseUnless(isLinkUnused, 'This link has already been used');
      const { 'cm-name': name = '', 'cm-yhciul-yhciul': email = '' } = fields;
      const file = `${world.origin}/bweb/handbook/BrivelHandbook.pdf`;
      const letterValues = { name: safeName(name), file };
      const sender = { world, club: '', userId: 0 };
      const isSent = sendLetterToAddress(sender, email, language, handbookLetter, letterValues);
      refuseUnless(isSent, 'We’ve already sent several emails to this address today');
      return 'You have successfully subscribed.';
    },
  };
}
