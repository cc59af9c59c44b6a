import { Dice } from './tools';

/** The kinds of pictures that the server can draw. */
export const sceneKinds = ['match', 'lineUp', 'training', 'close', 'cup', 'ground'] as const;
export type SceneKind = (typeof sceneKinds)[number];

/** The address of a drawn picture. Each number gives another one. */
export const scenePath = (kind: SceneKind, number: number, club: string): string =>
  `/media/scenes/${kind}-${number}-${club}.svg`;

const skins = ['#f3cfb8', '#f1c9a0', '#dba47a', '#b97a50', '#8a5433', '#5c3826'];
const hair = ['#1c1a1d', '#2f2019', '#5a3a22', '#b5532a', '#d8a54a'];
const otherColours = ['#f2f0ea', '#f6b93b', '#3c6382', '#e55039', '#2c2c54'];

/**
 * The colours for different times of day and weather: the sky above and at the horizon, the hills, and two stripes of
 * grass.
 */
const lightings = [
  ['#7cc0ea', '#e3f3fb', '#5d8f6b', '#5fae57', '#57a350'],
  ['#5b4b8a', '#f7b087', '#4a4468', '#5a8f55', '#52854e'],
  ['#9aa9b5', '#dde3e6', '#64786f', '#5c9a5b', '#559254'],
  ['#10182f', '#31406b', '#18223d', '#3f8a4c', '#3a8147'],
] as const;

interface Figure {
  x: number;
  y: number;
  /** The height in the picture. */
  height: number;
  shirt: string;
  shorts: string;
  /** The position of the legs and arms in a step, from 0 to 1. */
  step: number;
  pose?: 'run' | 'stand' | 'cheer';
  facing?: 1 | -1;
}

/** Draws a picture. The same seed always gives the same one. `time`, in seconds, moves the people in it for videos. */
export function drawScene(
  kind: SceneKind,
  seed: number,
  [first, second]: [string, string],
  time = 0,
): string {
  const dice = new Dice(seed * 6151 + sceneKinds.indexOf(kind));
  const light = dice.pick(lightings);
  const rival = dice.pick(otherColours);
  const dark = light === lightings[3];
  const at = (x: number, y: number, tall: number, more: Partial<Figure> = {}) =>
    drawFigure(dice, {
      x,
      y,
      height: tall,
      shirt: first,
      shorts: second,
      step: dice.roll() + time * 1.6,
      ...more,
    });

  const drawn: string[] = [];
  if (kind === 'match') {
    const players = Array.from({ length: dice.between(6, 9) }, (_, index) => {
      const depth = 0.12 + (index / 9) * 0.75;
      const ours = index % 2 === 0;
      const speed = dice.between(25, 60) * (ours ? 1 : -1);
      return { x: dice.between(90, 1110) + speed * time, depth, ours };
    });
    for (const { x, depth, ours } of players) {
      const colours = ours ? {} : { shirt: rival, shorts: '#26262b' };
      drawn.push(at(x, 390 + depth * 380, 150 + depth * 230, { ...colours, facing: ours ? 1 : -1 }));
    }
    drawn.push(drawBall(dice.between(380, 820) + 90 * time, 690 - Math.abs(Math.sin(time * 4)) * 70, 15));
  } else if (kind === 'lineUp') {
    drawn.push(drawGoal());
    for (let index = 0; index < 7; index++) {
      drawn.push(at(225 + index * 125, 640, 300, { pose: 'stand' }));
    }
    for (let index = 0; index < 6; index++) {
      drawn.push(at(285 + index * 125, 745, 285, { pose: 'stand' }));
    }
    drawn.push(drawBall(600, 755, 20));
  } else if (kind === 'training') {
    for (let index = 0; index < 7; index++) {
      drawn.push(drawCone(170 + index * 140, 560 + (index % 2) * 110));
      if (index % 2) {
        drawn.push(at(150 + index * 140, 600 + (index % 3) * 60, 220, { shirt: '#f6e64a' }));
      }
    }
    drawn.push(at(1010, 740, 300, { pose: 'stand', shirt: '#26262b', facing: -1 }));
  } else if (kind === 'close') {
    drawn.push(at(210, 520, 170, { shirt: rival }), at(1030, 540, 190, { shirt: rival, facing: -1 }));
    const pose = dice.chance(0.5) ? 'cheer' : 'run';
    drawn.push(
      at(560 + 20 * time, 880, 720, { pose }),
      pose === 'run' ? drawBall(900 + 30 * time, 740, 46) : '',
    );
  } else if (kind === 'cup') {
    for (let index = 0; index < 5; index++) {
      drawn.push(at(200 + index * 200, 800, 400 - Math.abs(index - 2) * 26, { pose: 'cheer' }));
    }
    drawn.push(drawCup(600, 250), drawConfetti(dice, [first, second, '#ffd34d'], time));
  }
  const [sky, horizon, hills, grass, stripe] = light;
  const stripes = Array.from({ length: 9 }, (_, index) => {
    const [top, foot] = [index * 134 - 70, index * 268 - 670];
    return index % 2 ? '' : `<path d="M${top} 400h134L${foot + 268} 800H${foot}z" fill="${stripe}"/>`;
  });
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1200 800" width="1200" height="800">',
    `<defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="${sky}"/><stop offset="1" stop-color="${horizon}"/></linearGradient></defs>`,
    '<path d="M0 0h1200v420H0z" fill="url(#s)"/>',
    `<path d="M0 400V${dice.between(250, 330)}q180-${dice.between(30, 90)} 390 10t420-10 390 20v110z" fill="${hills}" opacity=".75"/>`,
    drawTrees(dice, hills),
    drawClubhouse(dice, first, dark),
    `<path d="M0 400h1200v400H0z" fill="${grass}"/>${stripes.join('')}`,
    '<path d="M0 432h1200M0 700l1200-30" stroke="#fff" stroke-width="5" opacity=".65" fill="none"/>',
    dark ? floodlights : '',
    ...drawn,
    light === lightings[2] && kind !== 'cup' ? drawRain(dice) : '',
    '</svg>',
  ].join('');
}

function drawFigure(
  dice: Dice,
  { x, y, height, shirt, shorts, step, pose = 'run', facing = 1 }: Figure,
): string {
  const skin = dice.pick(skins);
  const swing = pose === 'run' ? Math.sin(step * Math.PI * 2) : 0;
  const limb = (d: string, colour: string, width: number) =>
    `<path d="${d}" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" fill="none"/>`;
  const leg = (way: number) => {
    const knee = [way * 13 + 5 * Math.abs(way), 72];
    const foot = [way * 22 - (way < 0 ? 8 : 0), 96 - Math.abs(way) * (way < 0 ? 12 : 3)];
    const thigh = limb(`M0 54L${knee.join(' ')}`, shorts, 12);
    const shin = limb(`M${knee.join(' ')}L${foot.join(' ')}`, skin, 7.5);
    const sock = limb(
      `M${(knee[0]! + foot[0]!) / 2} ${(knee[1]! + foot[1]!) / 2}L${foot.join(' ')}`,
      shirt,
      8,
    );
    return shin + sock + thigh + limb(`M${foot.join(' ')}h6`, '#1d1d22', 6);
  };
  const arm = (way: number) => {
    if (pose === 'cheer') return limb(`M${way * 9} 27L${way * 21} 12L${way * 18} -8`, skin, 6.5);
    if (pose === 'stand') return limb(`M${way * 10} 27L${way * 15} 42L${way * 12} 56`, skin, 6.5);
    return limb(`M${way * 3} 27L${way * 14 - 3} 40L${way * 18 + 6} ${40 - way * 7}`, skin, 6.5);
  };
  const apart = pose === 'run' ? swing || 0.1 : 0.32;
  const sleeve = (way: number) =>
    limb(
      pose === 'run'
        ? `M0 27L${way * 9 - 1} 35`
        : pose === 'cheer'
          ? `M${way * 7} 28L${way * 16} 18`
          : `M${way * 8} 27L${way * 13} 36`,
      shirt,
      10,
    );
  const sides = pose === 'run' ? [-swing, swing] : [-1, 1];
  return [
    `<ellipse cx="${x}" cy="${y}" rx="${height * 0.2}" ry="${height * 0.035}" opacity=".22"/>`,
    `<g transform="translate(${x} ${y - height}) scale(${(facing * height) / 100} ${height / 100})">`,
    arm(sides[0] as number),
    leg(-apart),
    leg(apart),
    `<path d="M-10 25q10-5 20 0l-1.500 30h-17z" fill="${shirt}" stroke="${shirt}" stroke-width="4" stroke-linejoin="round"/>`,
    `<path d="M-8.500 54h17" stroke="${shorts}" stroke-width="9" stroke-linecap="round"/>`,
    sleeve(sides[0] as number),
    arm(sides[1] as number),
    sleeve(sides[1] as number),
    `<path d="M0 16v8" stroke="${skin}" stroke-width="6"/><ellipse cx="0.500" cy="9.500" rx="7" ry="8.200" fill="${skin}"/>`,
    height > 200
      ? '<path d="M-2 9v1.500M4 9v1.500M-1 13.500c1.500 1.500 3.500 1.500 4.500 0" stroke="#2b1d18" stroke-width="1.400" stroke-linecap="round" fill="none"/>'
      : '',
    `<path d="M-7.500 9.500c-2-13 16-13 15-1.500-4-3-9-4-11-4-1 2-2 4-4 5.500z" fill="${dice.pick(hair)}"/>`,
    '</g>',
  ].join('');
}

const drawBall = (x: number, y: number, size: number) =>
  `<g transform="translate(${x} ${y}) scale(${size / 10})"><ellipse cy="10.500" rx="9" ry="1.800" opacity=".2"/><circle r="10" fill="#fff"/><path d="M0-4.500l4.300 3.100-1.700 5h-5.200l-1.700-5zM-9-3l3 1M9-3l-3 1M0-10v3M-5 8l1.500-3M5 8L3.500 5" fill="#222" stroke="#222" stroke-width="1.300"/></g>`;

const drawGoal = () =>
  '<path d="M250 620V330h700v290" fill="none" stroke="#fff" stroke-width="11"/><path d="M250 380h700M250 430h700M250 480h700M250 530h700M320 330v290M390 330v290M460 330v290M530 330v290M600 330v290M670 330v290M740 330v290M810 330v290M880 330v290" stroke="#fff" opacity=".35" stroke-width="2"/>';

const drawCone = (x: number, y: number) =>
  `<path d="M${x - 17} ${y}h34l-11-42h-12z" fill="#ff7a1a"/><path d="M${x - 11} ${y - 16}h22" stroke="#fff" stroke-width="7"/>`;

const drawCup = (x: number, y: number) =>
  `<g transform="translate(${x} ${y})" fill="#ffcf3f" stroke="#c78f12" stroke-width="5"><path d="M-52-70h104c0 62-20 96-44 102v34h28v22h-72V66h28V32c-24-6-44-40-44-102z"/><path d="M-52-56h-34c0 44 20 62 46 62M52-56h34c0 44-20 62-46 62" fill="none" stroke-width="11"/></g>`;

function drawConfetti(dice: Dice, colours: string[], time: number): string {
  const falls = Array.from({ length: 90 }, () => {
    const y = (dice.between(-40, 620) + time * dice.between(80, 160)) % 800;
    return `<path d="M${dice.between(0, 1200)} ${Math.round(y)}l${dice.between(6, 15)} ${dice.between(-9, 9)}" stroke="${dice.pick(colours)}" stroke-width="8"/>`;
  });
  return falls.join('');
}

const drawRain = (dice: Dice) =>
  `<path d="${Array.from({ length: 130 }, () => `M${dice.between(0, 1200)} ${dice.between(0, 780)}l-9 34`).join('')}" stroke="#fff" stroke-width="2" opacity=".4"/>`;

function drawTrees(dice: Dice, colour: string): string {
  const crowns = Array.from({ length: 26 }, (_, index) => {
    const size = dice.between(22, 46);
    return `<circle cx="${index * 48 + dice.between(-10, 10)}" cy="${402 - size * 0.6}" r="${size}"/>`;
  });
  return `<g fill="${colour}">${crowns.join('')}</g>`;
}

/** Draws the clubhouse with spectators. */
function drawClubhouse(dice: Dice, colour: string, dark: boolean): string {
  const x = dice.between(60, 640);
  const crowd = Array.from(
    { length: 30 },
    (_, index) =>
      `<circle cx="${x + 24 + (index % 15) * 28}" cy="${362 + Math.floor(index / 15) * 22}" r="8" fill="${dice.pick([...otherColours, ...skins])}"/>`,
  );
  return `<path d="M${x} 402v-96h450v96z" fill="${dark ? '#f4d58a' : '#e9e4d8'}"/><path d="M${x - 18} 312l30-36h426l30 36z" fill="${colour}"/>${crowd.join('')}`;
}

const floodlights = [90, 1110]
  .map(
    (x) =>
      `<path d="M${x} 402V90" stroke="#8b93a8" stroke-width="9"/><path d="M${x - 46} 60h92v38h-92z" fill="#fffbe0"/><path d="M${x - 40} 98h80l260 330h-600z" fill="#fffbe0" opacity=".07"/>`,
  )
  .join('');
