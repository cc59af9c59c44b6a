/** Ignores the click with which a finger leaves, however late the browser tells of it. After a movement it may tell of none. */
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
