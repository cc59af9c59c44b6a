import { Dice } from './tools';

/** The kinds of pictures that the server can draw. */
export const sceneKinds = ['match', 'lineUp', 'training', 'close', 'cup', 'ground'] as const;
export type SceneKind = (typeof sceneKinds)[number];

/** The address of a drawn picture. Each number stands for another picture. */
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

type Lighting = (typeof lightings)[number];
const [, , rainyLighting, nightLighting] = lightings;

type Pose = 'run' | 'stand' | 'cheer';

interface Figure {
  x: number;
  y: number;
  /** How tall the drawn person is. People who are further away are smaller. */
  height: number;
  shirt: string;
  shorts: string;
  /**
   * How far the person is within one step of running, from 0 to 1. The positions of the arms and legs depend on this.
   */
  step: number;
  pose?: Pose;
  facing?: 1 | -1;
}

/** What the functions for the different kinds of scenes need. */
interface SceneDetails {
  dice: Dice;
  shirt: string;
  shorts: string;
  /** The shirt colour of the other team. */
  rivalShirt: string;
  /** The time in seconds since the beginning of a video. */
  time: number;
}

/**
 * Draws a scene from the life of a club. The same seed always gives the same picture. For videos, the people in it move
 * with the `time`, in seconds.
 */
export function drawScene(
  kind: SceneKind,
  seed: number,
  [shirt, shorts]: [string, string],
  time = 0,
): string {
  const dice = new Dice(seed * 6151 + sceneKinds.indexOf(kind));
  const lighting = dice.pick(lightings);
  const rivalShirt = dice.pick(otherColours);
  const foreground = drawForeground[kind]({ dice, shirt, shorts, rivalShirt, time });
  const background = drawBackground(dice, lighting, shirt);
  const isRaining = lighting === rainyLighting && kind !== 'cup';
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1200 800" width="1200" height="800">',
    ...background,
    ...foreground,
    isRaining ? drawRain(dice) : '',
    '</svg>',
  ].join('');
}

function drawPerson(
  { dice, shirt, shorts, time }: SceneDetails,
  x: number,
  y: number,
  height: number,
  details: Partial<Figure> = {},
): string {
  const step = dice.roll() + time * 1.6;
  return drawFigure(dice, { x, y, height, shirt, shorts, step, ...details });
}

/** The functions that draw the people and things in each kind of scene. */
const drawForeground: Record<SceneKind, (scene: SceneDetails) => string[]> = {
  match: drawMatch,
  lineUp: drawLineUp,
  training: drawTraining,
  close: drawCloseUp,
  cup: drawCelebration,
  ground: () => [],
};

function drawMatch(scene: SceneDetails): string[] {
  const { dice, rivalShirt, time } = scene;
  const players = Array.from({ length: dice.between(6, 9) }, (_, index) => {
    const isOwnPlayer = index % 2 === 0;
    const direction = isOwnPlayer ? 1 : -1;
    const speed = dice.between(25, 60) * direction;
    return {
      x: dice.between(90, 1110) + speed * time,
      // Players who are further down in the picture are nearer, and so they are larger.
      nearness: 0.12 + (index / 9) * 0.75,
      details: isOwnPlayer
        ? ({ facing: 1 } as const)
        : ({ shirt: rivalShirt, shorts: '#26262b', facing: -1 } as const),
    };
  });
  const figures = players.map(({ x, nearness, details }) =>
    drawPerson(scene, x, 390 + nearness * 380, 150 + nearness * 230, details),
  );
  const ballX = dice.between(380, 820) + 90 * time;
  const bounce = Math.abs(Math.sin(time * 4)) * 70;
  return [...figures, drawBall(ballX, 690 - bounce, 15)];
}

function drawLineUp(scene: SceneDetails): string[] {
  const drawRow = (count: number, firstX: number, y: number, height: number) =>
    Array.from({ length: count }, (_, index) =>
      drawPerson(scene, firstX + index * 125, y, height, { pose: 'stand' }),
    );
  return [drawGoal(), ...drawRow(7, 225, 640, 300), ...drawRow(6, 285, 745, 285), drawBall(600, 755, 20)];
}

function drawTraining(scene: SceneDetails): string[] {
  const drawn: string[] = [];
  for (let index = 0; index < 7; index++) {
    drawn.push(drawCone(170 + index * 140, 560 + (index % 2) * 110));
    const hasPlayer = index % 2 === 1;
    if (hasPlayer) {
      drawn.push(drawPerson(scene, 150 + index * 140, 600 + (index % 3) * 60, 220, { shirt: '#f6e64a' }));
    }
  }
  const coach = drawPerson(scene, 1010, 740, 300, { pose: 'stand', shirt: '#26262b', facing: -1 });
  return [...drawn, coach];
}

function drawCloseUp(scene: SceneDetails): string[] {
  const { dice, rivalShirt, time } = scene;
  const leftRival = drawPerson(scene, 210, 520, 170, { shirt: rivalShirt });
  const rightRival = drawPerson(scene, 1030, 540, 190, { shirt: rivalShirt, facing: -1 });
  const isCheering = dice.chance(0.5);
  const player = drawPerson(scene, 560 + 20 * time, 880, 720, { pose: isCheering ? 'cheer' : 'run' });
  const ball = isCheering ? '' : drawBall(900 + 30 * time, 740, 46);
  return [leftRival, rightRival, player, ball];
}

function drawCelebration(scene: SceneDetails): string[] {
  const { dice, shirt, shorts, time } = scene;
  const players = Array.from({ length: 5 }, (_, index) => {
    const distanceFromMiddle = Math.abs(index - 2);
    return drawPerson(scene, 200 + index * 200, 800, 400 - distanceFromMiddle * 26, { pose: 'cheer' });
  });
  return [...players, drawCup(600, 250), drawConfetti(dice, [shirt, shorts, '#ffd34d'], time)];
}

/** Draws the sky, the hills, the clubhouse and the pitch. */
function drawBackground(dice: Dice, lighting: Lighting, clubColour: string): string[] {
  const [sky, horizon, hills, grass, stripe] = lighting;
  const isNight = lighting === nightLighting;
  const stripes = Array.from({ length: 9 }, (_, index) => {
    const top = index * 134 - 70;
    const bottom = index * 268 - 670;
    const isDark = index % 2 === 0;
    return isDark ? `<path d="M${top} 400h134L${bottom + 268} 800H${bottom}z" fill="${stripe}"/>` : '';
  });
  return [
    `<defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="${sky}"/><stop offset="1" stop-color="${horizon}"/></linearGradient></defs>`,
    '<path d="M0 0h1200v420H0z" fill="url(#s)"/>',
    `<path d="M0 400V${dice.between(250, 330)}q180-${dice.between(30, 90)} 390 10t420-10 390 20v110z" fill="${hills}" opacity=".75"/>`,
    drawTrees(dice, hills),
    drawClubhouse(dice, clubColour, isNight),
    `<path d="M0 400h1200v400H0z" fill="${grass}"/>${stripes.join('')}`,
    '<path d="M0 432h1200M0 700l1200-30" stroke="#fff" stroke-width="5" opacity=".65" fill="none"/>',
    isNight ? floodlights : '',
  ];
}

const MIN_HEIGHT_FOR_FACE = 200;

/** Draws a person who is 100 units tall, and scales the drawing to the right height. */
function drawFigure(dice: Dice, figure: Figure): string {
  const { x, y, height, shirt, shorts, step, pose = 'run', facing = 1 } = figure;
  const skin = dice.pick(skins);
  const isRunning = pose === 'run';
  const swing = isRunning ? Math.sin(step * Math.PI * 2) : 0;
  const legSwing = isRunning ? swing || 0.1 : 0.32;
  const [backArm, frontArm] = isRunning ? ([-swing, swing] as const) : ([-1, 1] as const);
  const face =
    '<path d="M-2 9v1.500M4 9v1.500M-1 13.500c1.500 1.500 3.500 1.500 4.500 0" stroke="#2b1d18" stroke-width="1.400" stroke-linecap="round" fill="none"/>';
  return [
    `<ellipse cx="${x}" cy="${y}" rx="${height * 0.2}" ry="${height * 0.035}" opacity=".22"/>`,
    `<g transform="translate(${x} ${y - height}) scale(${(facing * height) / 100} ${height / 100})">`,
    drawArm(pose, backArm, skin),
    drawLeg(-legSwing, { skin, shirt, shorts }),
    drawLeg(legSwing, { skin, shirt, shorts }),
    `<path d="M-10 25q10-5 20 0l-1.500 30h-17z" fill="${shirt}" stroke="${shirt}" stroke-width="4" stroke-linejoin="round"/>`,
    `<path d="M-8.500 54h17" stroke="${shorts}" stroke-width="9" stroke-linecap="round"/>`,
    drawSleeve(pose, backArm, shirt),
    drawArm(pose, frontArm, skin),
    drawSleeve(pose, frontArm, shirt),
    `<path d="M0 16v8" stroke="${skin}" stroke-width="6"/><ellipse cx="0.500" cy="9.500" rx="7" ry="8.200" fill="${skin}"/>`,
    height > MIN_HEIGHT_FOR_FACE ? face : '',
    `<path d="M-7.500 9.500c-2-13 16-13 15-1.500-4-3-9-4-11-4-1 2-2 4-4 5.500z" fill="${dice.pick(hair)}"/>`,
    '</g>',
  ].join('');
}

/** Draws a part of an arm or leg as a thick line. */
const drawLimb = (path: string, colour: string, width: number) =>
  `<path d="${path}" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" fill="none"/>`;

/** Draws a leg. `swing` is 1 if the leg is far in front of the body, and -1 if it is far behind. */
function drawLeg(swing: number, { skin, shirt, shorts }: { skin: string; shirt: string; shorts: string }) {
  const isBehind = swing < 0;
  const kneeX = swing * 13 + 5 * Math.abs(swing);
  const kneeY = 72;
  const footX = swing * 22 - (isBehind ? 8 : 0);
  const footY = 96 - Math.abs(swing) * (isBehind ? 12 : 3);
  const middleOfShin = `${(kneeX + footX) / 2} ${(kneeY + footY) / 2}`;
  const shin = drawLimb(`M${kneeX} ${kneeY}L${footX} ${footY}`, skin, 7.5);
  const sock = drawLimb(`M${middleOfShin}L${footX} ${footY}`, shirt, 8);
  const thigh = drawLimb(`M0 54L${kneeX} ${kneeY}`, shorts, 12);
  const shoe = drawLimb(`M${footX} ${footY}h6`, '#1d1d22', 6);
  return shin + sock + thigh + shoe;
}

/**
 * Draws an arm. `side` says where it is, from -1 to 1. For a running person, who is drawn from the side, 1 is in front
 * of the body. For all others, 1 is on the right.
 */
function drawArm(pose: Pose, side: number, skin: string): string {
  const paths: Record<Pose, string> = {
    cheer: `M${side * 9} 27L${side * 21} 12L${side * 18} -8`,
    stand: `M${side * 10} 27L${side * 15} 42L${side * 12} 56`,
    run: `M${side * 3} 27L${side * 14 - 3} 40L${side * 18 + 6} ${40 - side * 7}`,
  };
  return drawLimb(paths[pose], skin, 6.5);
}

function drawSleeve(pose: Pose, side: number, shirt: string): string {
  const paths: Record<Pose, string> = {
    cheer: `M${side * 7} 28L${side * 16} 18`,
    stand: `M${side * 8} 27L${side * 13} 36`,
    run: `M0 27L${side * 9 - 1} 35`,
  };
  return drawLimb(paths[pose], shirt, 10);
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
  const pieces = Array.from({ length: 90 }, () => {
    const y = (dice.between(-40, 620) + time * dice.between(80, 160)) % 800;
    return `<path d="M${dice.between(0, 1200)} ${Math.round(y)}l${dice.between(6, 15)} ${dice.between(-9, 9)}" stroke="${dice.pick(colours)}" stroke-width="8"/>`;
  });
  return pieces.join('');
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

/** Draws the clubhouse with spectators. At night, there is light in it. */
function drawClubhouse(dice: Dice, colour: string, isNight: boolean): string {
  const x = dice.between(60, 640);
  const spectatorsPerRow = 15;
  const crowd = Array.from({ length: 2 * spectatorsPerRow }, (_, index) => {
    const spectatorX = x + 24 + (index % spectatorsPerRow) * 28;
    const spectatorY = 362 + Math.floor(index / spectatorsPerRow) * 22;
    const colourOfClothes = dice.pick([...otherColours, ...skins]);
    return `<circle cx="${spectatorX}" cy="${spectatorY}" r="8" fill="${colourOfClothes}"/>`;
  });
  return `<path d="M${x} 402v-96h450v96z" fill="${isNight ? '#f4d58a' : '#e9e4d8'}"/><path d="M${x - 18} 312l30-36h426l30 36z" fill="${colour}"/>${crowd.join('')}`;
}

const floodlights = [90, 1110]
  .map(
    (x) =>
      `<path d="M${x} 402V90" stroke="#8b93a8" stroke-width="9"/><path d="M${x - 46} 60h92v38h-92z" fill="#fffbe0"/><path d="M${x - 40} 98h80l260 330h-600z" fill="#fffbe0" opacity=".07"/>`,
  )
  .join('');
