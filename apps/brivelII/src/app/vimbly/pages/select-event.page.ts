/*
 * Shows matches as radio buttons and closes with one of two results: the chosen match, or a
 * request to create one. Choosing a radio button only stores the match in a signal. The footer
 * button is disabled until that signal holds a match, and then closes with it, while the create
 * button closes without needing a choice.
 */
import { Component, inject, input, signal } from '@angular/core';
import { AppNameService } from '@app/platform/data/app-name.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import type { VimblyFixture } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { FixtureLineComponent } from '../components/fixture-line.component';

/** Lets the user choose one of the club's matches for a post. */
@Component({
  selector: 'app-vimbly-select-event',
  imports: [ionic, ModalHeadComponent, FixtureLineComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'Vimbly.builder.components.headings.selectEvent' | translate" />
    <ion-content>
      <p class="soft">
        {{ 'Vimbly.builder.components.selectEvent.' + (pastEvents() ? 'past' : 'coming') | translate }}
      </p>
      @if (clubEvents().length) {
        <ion-list>
          <ion-radio-group
            [value]="selectedMatch()?.eventFixtureId"
            (ionChange)="selectMatch($event.detail.value)"
          >
            @for (event of clubEvents(); track event.eventFixtureId) {
              <ion-item>
                <ion-radio justify="space-between" [value]="event.eventFixtureId">
                  <app-fixture-line [match]="event" [showScore]="!!event.hasScore" />
                </ion-radio>
              </ion-item>
            }
          </ion-radio-group>
        </ion-list>
      } @else {
        <p class="none">{{ 'Vimbly.builder.components.selectEvent.none' | translate }}</p>
      }
      @if (canCreate) {
        <ion-button fill="outline" expand="block" (click)="close({ create: true })">
          <ion-icon slot="start" name="add-outline" />
          {{ 'Vimbly.builder.components.selectEvent.createEvent' | translate }}
        </ion-button>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button
          expand="block"
          [disabled]="!selectedMatch()"
          (click)="close({ eventFixture: selectedMatch()! })"
        >
          {{ 'Vimbly.builder.components.addToGraphic' | translate }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: '../components/sections.css',
  styles: `
    ion-radio::part(label) {
      flex: 1;
      margin-inline-end: var(--space-2);
    }
  `,
})
export class VimblySelectEventComponent extends ModalScreen<
  { eventFixture: EventFixture } | { create: true }
> {
  /**
   * Shown in the order given, without sorting or filtering. Ids must be unique, because both the
   * row tracking and the lookup of the choice rely on them. An empty list shows a message instead.
   */
  readonly clubEvents = input.required<readonly VimblyFixture[]>();
  /**
   * Only switches the introductory text. It doesn't filter the list, so the caller must pass
   * matches that fit.
   */
  readonly pastEvents = input(false);

  /** Matches can only be created here if Vimbly runs as an app of its own. The club's app has a calendar for this. */
  protected readonly canCreate = inject(AppNameService).getAppName() !== 'brivel';
  /**
   * Undefined until a choice is made, which keeps the footer button disabled and makes the
   * non-null assertion in its click handler valid.
   */
  protected readonly selectedMatch = signal<VimblyFixture | undefined>(undefined);

  /**
   * The radio group reports just an id, so the match is looked up again in the list. The
   * comparison is strict: with ids 12 and 15, the number 15 selects the second match, but the
   * string '15' finds nothing and clears the choice.
   */
  protected selectMatch(id: unknown): void {
    this.selectedMatch.set(this.clubEvents().find(({ eventFixtureId }) => eventFixtureId === id));
  }
}
