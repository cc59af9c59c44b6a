import { Component, computed, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { PopoverController } from '@ionic/angular/popover-controller';
import type { CalendarButton } from '../events.screens';

/** The calendars that a person can open. The popover closes with the chosen one. */
@Component({
  selector: 'app-choose-calendar',
  imports: [ionic, SafePipe],
  template: `
    @if (header(); as header) {
      <h2 [innerHTML]="header | safe: 'html'"></h2>
    }
    <ion-list>
      @for (button of calendars(); track $index) {
        <ion-item button [detail]="false" (click)="chooseCalendar(button)">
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
export class ChooseCalendarComponent {
  private readonly popovers = inject(PopoverController);

  readonly header = input('');
  readonly buttons = input.required<CalendarButton[]>();

  /** Leaves out the button to cancel, because a tap beside the popover closes it. */
  protected readonly calendars = computed(() => this.buttons().filter(({ role }) => role !== 'cancel'));

  /** Shows the whole name of a calendar when the mouse is over it, if the menu has no room for it. */
  protected showFullNameIfCut({ currentTarget }: Event): void {
    const label = currentTarget as HTMLElement;
    const isCut = label.scrollWidth > label.clientWidth;
    label.title = isCut ? label.textContent : '';
  }

  protected async chooseCalendar(button: CalendarButton): Promise<void> {
    await this.popovers.dismiss(button);
  }
}
