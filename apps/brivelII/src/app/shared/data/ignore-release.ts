/**
 * Ignores the click that follows when people lift their finger. If there is none, for example after a movement, the
 * next press or key ends this.
 */
export function ignoreRelease(): void {
  const next = ['pointerdown', 'keydown'];
  const ignore = (click: Event) => {
    click.stopPropagation();
    stop();
  };
  const stop = () => {
    removeEventListener('click', ignore, true);
    for (const name of next) {
      removeEventListener(name, stop, true);
    }
  };
  addEventListener('click', ignore, true);
  for (const name of next) {
    addEventListener(name, stop, true);
  }
}
