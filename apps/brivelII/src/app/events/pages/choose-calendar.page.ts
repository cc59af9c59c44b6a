import { Component, computed, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { CalendarButton } from '../events.screens';

/** The calendars that a person can open. Closes with the chosen one. */
@Component({
  selector: 'app-choose-calendar',
  imports: [ionic, SafePipe],
  template: `
    @if (header(); as header) {
      <h2 [innerHTML]="header | safe: 'html'"></h2>
    }
    <ion-list>
      @for (button of calendars(); track $index) {
        <ion-item button [detail]="false" (click)="close(button)">
          <ion-label class="clip" (mouseenter)="showFullNameIfCut($event)">
            <span [innerHTML]="button.text | safe: 'html'"></span>
          </ion-label>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    h2 {
      padding: var(--space-4) var(--space-4) var(--space-2);
      color: var(--ink-soft);
      font: var(--text-small);
    }
  `,
})
export class ChooseCalendarComponent extends ModalScreen<CalendarButton> {
  readonly header = input('');
  readonly buttons = input.required<CalendarButton[]>();

  /** Leaves out the button to cancel, because a tap beside the menu closes it. */
  protected readonly calendars = computed(() => this.buttons().filter(({ role }) => role !== 'cancel'));

  /** Shows the whole name of a calendar when the mouse is over it, if the menu has no room for it. */
  protected showFullNameIfCut({ currentTarget }: Event): void {
    const label = currentTarget as HTMLElement;
    const isCut = label.scrollWidth > label.clientWidth;
    label.title = isCut ? label.textContent : '';
  }
}
