/**
 * Ignores the click that a browser sends when people lift their finger after a long press or a movement. If there is no
 * click, the next press or key ends this.
 */
export function ignoreNextClick(): void {
  const endingEvents = ['pointerdown', 'keydown'];
  const ignoreClick = (click: Event) => {
    click.stopPropagation();
    stopIgnoring();
  };
  const stopIgnoring = () => {
    removeEventListener('click', ignoreClick, true);
    for (const eventName of endingEvents) {
      removeEventListener(eventName, stopIgnoring, true);
    }
  };
  addEventListener('click', ignoreClick, true);
  for (const eventName of endingEvents) {
    addEventListener(eventName, stopIgnoring, true);
  }
}
