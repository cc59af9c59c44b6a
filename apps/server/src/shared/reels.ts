/*
 * Serves a fixed list of short reels, together with their films and preview pictures. A reel has
 * no stored id: its position in `reels` determines its id, its priority and the address of its
 * picture, and the other handlers turn these back into the position. Films are read from disk,
 * whereas previews are drawn anew for each request.
 */
import { readFileSync } from 'node:fs';
import sharp from 'sharp';
import { drawScene, type SceneKind } from '../demo/scenes';
import { FileResponse, refuseUnless, type Paths } from '../handlers';

interface ReelTexts {
  title: string;
  /** The part of the app that the reel presents. */
  type: string;
  shortStory: string;
}

/** A short video that presents a feature of Brivel. */
interface Reel {
  /**
   * The file name without ".mp4". Several reels can share a film, as "match" and "cup" show.
   */
  film: string;
  /** The kind of scene in the reel’s preview picture. */
  sceneKind: SceneKind;
  en: ReelTexts;
  es: ReelTexts;
}

/**
 * The order matters. Moving a reel changes its id and picture address, and also whether it gets
 * `brivelOnly` or a help link, because these depend on the index.
 */
const reels: Reel[] = [
  {
    film: 'walk-on',
    sceneKind: 'close',
    en: {
      title: 'Walk-on videos',
      type: 'Social media',
      shortStory: 'Film your players <b>once</b>, and use the videos on every match day.',
    },
    es: {
      title: 'Vídeos de presentación',
      type: 'Redes sociales',
      shortStory: 'Graba a tus jugadores <b>una vez</b> y usa los vídeos en cada partido.',
    },
  },
  {
    film: 'match',
    sceneKind: 'match',
    en: {
      title: 'Who can play?',
      type: 'Selection',
      shortStory: 'Everybody answers with one tap, and you see at once who’s missing.',
    },
    es: {
      title: '¿Quién puede jugar?',
      type: 'Convocatoria',
      shortStory: 'Todos responden con un toque. Ves enseguida quién falta.',
    },
  },
  {
    film: 'cup',
    sceneKind: 'cup',
    en: {
      title: 'Celebrate together',
      type: 'Newsfeed',
      shortStory: 'Share results, photos and thank-yous with the whole club.',
    },
    es: {
      title: 'Celebrar juntos',
      type: 'Novedades',
      shortStory: 'Resultados, fotos y agradecimientos, para que los vea todo el club.',
    },
  },
  {
    film: 'match',
    sceneKind: 'training',
    en: {
      title: 'Training, sorted',
      type: 'Calendar',
      shortStory: 'Plan the whole season. Any change reaches every phone.',
    },
    es: {
      title: 'Entrenamientos en orden',
      type: 'Calendario',
      shortStory: 'Prepáralos para toda la temporada. Los cambios llegan a cada móvil.',
    },
  },
  {
    film: 'cup',
    sceneKind: 'lineUp',
    en: {
      title: 'Paid before kick-off',
      type: 'Payments',
      shortStory: 'Match fees are collected automatically, so nobody has to ask.',
    },
    es: {
      title: 'Pagado antes de empezar',
      type: 'Pagos',
      shortStory: 'Las cuotas de partido se cobran automáticamente y nadie tiene que pedirlas.',
    },
  },
];

/** Returns one of the demo’s videos, such as "match". */
export function demoFilm(name: string): FileResponse {
  // The name becomes part of a file path below, so it has to equal a listed film first. A name
  // such as "../x" is refused here.
  const isFilm = reels.some(({ film }) => film === name);
  refuseUnless(isFilm, 'We can’t find this video');
  const file = new URL(`../demo/films/${name}.mp4`, import.meta.url);
  return new FileResponse('video/mp4', readFileSync(file));
}

/**
 * The list adds this number to the index, and the film look-up subtracts it. With five reels, the
 * ids run from 7001 to 7005.
 */
const FIRST_REEL_ID = 7001;

/** The heights of a reel’s preview picture in pixels, by the letter in its address. */
const PREVIEW_HEIGHTS = new Map([
  ['a', 240],
  ['b', 800],
  ['c', 480],
]);

export const reelPaths: Paths = {
  'GET /bweb/21/brivelReels.json': ({ language }) =>
    reels.map((reel, index) => {
      // The reel at index 2 gets the id 7003, the picture "media/reels/2/a.png" and the priority
      // 3. Its texts in the requested language are spread into the entry itself.
      const entry = {
        customPracticeId: FIRST_REEL_ID + index,
        ...reel[language],
        imageSource: `media/reels/${index}/a.png`,
        priority: index + 1,
        brivelOnly: index === 3,
      };
      const hasHelpLink = index % 2 === 0;
      return hasHelpLink ? { ...entry, helpLink: '/features' } : entry;
    }),
  'GET /drills/Sketch/GetEmbedableTempUrl.do': ({ query }) => {
    const isDrill = !!query.get('opc');
    if (isDrill) {
      const address = 'media/films/match.mp4';
      return { expiringUrl: address, mp4LowExpiringUrl: address };
    }

    // The id 7004 gives index 3, whose film is "match". A missing id counts as 0 and gives a
    // negative index, so no reel is found and the request is refused.
    const reelId = Number(query.get('cpId'));
    const reel = reels[reelId - FIRST_REEL_ID];
    refuseUnless(reel, 'We can’t find this reel');
    return { optimisedMp4: `media/films/${reel.film}.mp4` };
  },
  'GET /media/films/': ({ subpath }) => demoFilm(subpath.replace(/\.mp4$/, '')),
  'GET /media/reels/': async ({ subpath }) => {
    // If the address doesn’t match, both texts are empty. `Number('')` is 0 and would select the
    // first reel, so it is the missing height that leads to the refusal.
    const [, reelIndex = '', size = ''] = /^(\d+)\/([abc])\.png$/.exec(subpath) ?? [];
    const reel = reels[Number(reelIndex)];
    const height = PREVIEW_HEIGHTS.get(size);
    refuseUnless(height && reel, 'We can’t find this picture');
    const scene = drawScene(reel.sceneKind, Number(reelIndex) + 1, ['#14503f', '#ffc94d']);
    // Cuts an upright strip from the centre of the wide scene: 375 + 450 / 2 is 600, half of 1200.
    // The replaced text has to match the output of `drawScene` exactly, or else the picture stays
    // wide.
    const middleOfScene = scene.replace(
      'viewBox="0 0 1200 800" width="1200" height="800"',
      'viewBox="375 0 450 800" width="450" height="800"',
    );
    // The width follows from the height, so "a" gives 135 × 240 pixels. The result is WebP
    // although the address ends in ".png"; the content type tells the browser.
    const picture = await sharp(Buffer.from(middleOfScene)).resize({ height }).webp().toBuffer();
    return new FileResponse('image/webp', picture);
  },
};
