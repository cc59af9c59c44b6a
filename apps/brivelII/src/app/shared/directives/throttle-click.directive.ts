import { Directive, input, output } from '@angular/core';

/** A button that acts once, however often it is tapped: `libThrottleClick (debounceClick)="pay()"`. */
@Directive({ selector: '[libThrottleClick]', host: { '(click)': 'click($event)' } })
export class ThrottleClickDirective {
  /** In milliseconds. */
  readonly debounceTime = input(2000);
  readonly debounceClick = output<Event>();

  private last = -Infinity;

  protected click(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    if (event.timeStamp - this.last < this.debounceTime()) return;
    this.last = event.timeStamp;
    this.debounceClick.emit(event);
  }
}
