import { readFileSync } from 'node:fs';
import sharp from 'sharp';
import { drawScene, type SceneKind } from '../demo/scenes';
import { FileResponse, refuseUnless, type Paths } from '../handlers';

/** Short videos that present the features of Brivel. */
const reels: [title: string, type: string, film: string, kind: SceneKind, story: string][] = [
  [
    'Walk-on videos',
    'Social media',
    'walk-on',
    'close',
    'Film your players <b>once</b>, and use the videos on every match day.',
  ],
  [
    'Who can play?',
    'Selection',
    'match',
    'match',
    'Everybody answers with one tap, and you see at once who’s missing.',
  ],
  [
    'Celebrate together',
    'Newsfeed',
    'cup',
    'cup',
    'Share results, photos and thank-yous with the whole club.',
  ],
  [
    'Training, sorted',
    'Calendar',
    'match',
    'training',
    'Plan the whole season. Any change reaches every phone.',
  ],
  [
    'Paid before kick-off',
    'Payments',
    'cup',
    'lineUp',
    'Match fees are collected automatically, so nobody has to ask.',
  ],
];

/** The Spanish texts of these videos, in the same order. */
const spanishTexts: [title: string, type: string, story: string][] = [
  [
    'Vídeos de presentación',
    'Redes sociales',
    'Graba a tus jugadores <b>una vez</b> y usa los vídeos en cada partido.',
  ],
  ['¿Quién puede jugar?', 'Convocatoria', 'Todos responden con un toque. Ves enseguida quién falta.'],
  ['Celebrar juntos', 'Novedades', 'Resultados, fotos y agradecimientos, para que los vea todo el club.'],
  [
    'Entrenamientos en orden',
    'Calendario',
    'Prepáralos para toda la temporada. Los cambios llegan a cada móvil.',
  ],
  [
    'Pagado antes de empezar',
    'Pagos',
    'Las cuotas de partido se cobran automáticamente y nadie tiene que pedirlas.',
  ],
];

/** Returns one of the demo’s videos, such as "match". */
export function demoFilm(name: string): FileResponse {
  const isFilm = reels.some(([, , film]) => film === name);
  refuseUnless(isFilm, 'We can’t find this video');
  const file = new URL(`../demo/films/${name}.mp4`, import.meta.url);
  return new FileResponse('video/mp4', readFileSync(file));
}

const FIRST_REEL_ID = 7001;

function spanishTextsOf(index: number) {
  const [title, type, shortStory] = spanishTexts[index] ?? [];
  return { title, type, shortStory };
}

export const reelPaths: Paths = {
  'GET /bweb/21/brivelReels.json': ({ language }) =>
    reels.map(([title, type, , , shortStory], index) => ({
      customPracticeId: FIRST_REEL_ID + index,
      ...(language === 'es' ? spanishTextsOf(index) : { title, type, shortStory }),
      imageSource: `media/reels/${index}/a.png`,
      priority: index + 1,
      brivelOnly: index === 3,
      ...(index % 2 === 0 && { helpLink: '/features' }),
    })),
  'GET /drills/Sketch/GetEmbedableTempUrl.do': ({ query }) => {
    if (query.get('opc'))
      return { expiringUrl: 'media/films/match.mp4', mp4LowExpiringUrl: 'media/films/match.mp4' };
    const reel = reels[Number(query.get('cpId')) - FIRST_REEL_ID];
    refuseUnless(reel, 'We can’t find this reel');
    return { optimisedMp4: `media/films/${reel[2]}.mp4` };
  },
  'GET /media/films/': ({ subpath }) => demoFilm(subpath.replace(/\.mp4$/, '')),
  'GET /media/reels/': async ({ subpath }) => {
    const [, index = '', size = ''] = /^(\d+)\/([abc])\.png$/.exec(subpath) ?? [];
    const reel = reels[Number(index)];
    refuseUnless(size && reel, 'We can’t find this picture');
    const [, , , sceneKind] = reel;
    const scene = drawScene(sceneKind, Number(index) + 1, ['#14503f', '#ffc94d']);
    const middleOfScene = scene.replace(
      'viewBox="0 0 1200 800" width="1200" height="800"',
      'viewBox="375 0 450 800" width="450" height="800"',
    );
    const height = { a: 240, b: 800, c: 480 }[size as 'a' | 'b' | 'c'];
    const picture = await sharp(Buffer.from(middleOfScene)).resize({ height }).webp().toBuffer();
    return new FileResponse('image/webp', picture);
  },
};
