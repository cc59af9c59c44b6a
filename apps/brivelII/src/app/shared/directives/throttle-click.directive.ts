import { Directive, input, output } from '@angular/core';

/** Ignores further clicks on a button for a short time, for example with `libThrottleClick (debounceClick)="pay()"`. */
@Directive({ selector: '[libThrottleClick]', host: { '(click)': 'emitUnlessTooSoon($event)' } })
export class ThrottleClickDirective {
  /** The time in milliseconds for which further clicks are ignored. */
  readonly debounceTime = input(2000);
  readonly debounceClick = output<Event>();

  private lastClickAt = -Infinity;

  protected emitUnlessTooSoon(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    const timeSinceLastClick = event.timeStamp - this.lastClickAt;
    if (timeSinceLastClick < this.debounceTime()) return;

    this.lastClickAt = event.timeStamp;
    this.debounceClick.emit(event);
  }
}
