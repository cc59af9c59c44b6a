const CONGRATULATIONS: [RegExp, string[]][] = [
  [/🎂|happy birthday|feliz cumple/i, ['🎂', '🎈', '🎉']],
  [/🏆|\bchampions\b|\bcampeon(es|as)\b/i, ['🏆', '🎉', '👏']],
  [/\bcongrat|\benhorabuena\b/i, ['🎉', '👏', '🥳']],
];

/** The emojis that rain over the chat when a message contains congratulations. */
export function emojisForCongratulations(text: string): string[] | undefined {
  return CONGRATULATIONS.find(([said]) => said.test(text))?.[1];
}

/** Lets emojis fall over the page once. */
export function rainEmojis(signs: readonly string[], random: (min: number, max: number) => number): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;

  const sky = document.createElement('div');
  sky.ariaHidden = 'true';
  sky.style.cssText = 'position:fixed;inset:0;overflow:hidden;pointer-events:none;z-index:1000';
  const falls = Array.from({ length: 24 }, (_, at) => {
    const drop = document.createElement('span');
    drop.textContent = signs[at % signs.length] as string;
    drop.style.cssText = `position:absolute;top:-2em;left:${random(0, 100)}%;font-size:${random(18, 34)}px`;
    sky.append(drop);
    const turn = `${random(-180, 180)}deg`;
    return drop.animate([{}, { translate: `${random(-40, 40)}px 110vh`, rotate: turn }], {
      duration: random(1600, 3200),
      delay: random(0, 600),
      easing: 'ease-in',
    }).finished;
  });
  document.body.append(sky);
  void Promise.allSettled(falls).then(() => sky.remove());
}
