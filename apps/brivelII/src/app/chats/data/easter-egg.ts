/** The emojis for messages with certain words or emojis. */
const CONGRATULATIONS: [RegExp, string[]][] = [
  [/🎂|happy birthday|feliz cumple/i, ['🎂', '🎈', '🎉']],
  [/🏆|\bchampions\b|\bcampeon(es|as)\b/i, ['🏆', '🎉', '👏']],
  [/\bcongrat|\benhorabuena\b/i, ['🎉', '👏', '🥳']],
];

const EMOJI_COUNT = 24;

/** The emojis that rain over the chat when a message contains congratulations. */
export function emojisForCongratulations(text: string): string[] | undefined {
  // The first matching row wins, so "Happy birthday, champions" gives the cake set and not the
  // trophy set. Without a match, the empty array leaves `emojis` undefined.
  const [, emojis] = CONGRATULATIONS.find(([pattern]) => pattern.test(text)) ?? [];
  return emojis;
}

/** Lets emojis fall over the page once. */
export function rainEmojis(
  emojis: readonly string[],
  randomBetween: (min: number, max: number) => number,
): void {
  const prefersLessMotion = matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (prefersLessMotion) return;

  const layer = document.createElement('div');
  layer.ariaHidden = 'true';
  layer.style.cssText = 'position:fixed;inset:0;overflow:hidden;pointer-events:none;z-index:1000';
  const animations: Promise<Animation>[] = [];
  for (let index = 0; index < EMOJI_COUNT; index++) {
    const drop = document.createElement('span');
    // The remainder cycles through the list: with three emojis, the 24 drops show each of them
    // eight times.
    drop.textContent = emojis[index % emojis.length] as string;
    const left = randomBetween(0, 100);
    const fontSize = randomBetween(18, 34);
    drop.style.cssText = `position:absolute;top:-2em;left:${left}%;font-size:${fontSize}px`;
    layer.append(drop);
    animations.push(letFall(drop, randomBetween).finished);
  }
  document.body.append(layer);
  // `finished` rejects if an animation is cancelled, so this waits with `allSettled` to remove the
  // layer in that case too.
  void Promise.allSettled(animations).then(() => layer.remove());
}

function letFall(drop: HTMLElement, randomBetween: (min: number, max: number) => number): Animation {
  const end = {
    translate: `${randomBetween(-40, 40)}px 110vh`,
    rotate: `${randomBetween(-180, 180)}deg`,
  };
  // The empty first keyframe stands for the drop's own style. Until its delay is over, a drop
  // therefore waits above the top edge, at `-2em`. The slowest possible drop ends after about 600
  // + 3200 = 3800 ms.
  return drop.animate([{}, end], {
    duration: randomBetween(1600, 3200),
    delay: randomBetween(0, 600),
    easing: 'ease-in',
  });
}
