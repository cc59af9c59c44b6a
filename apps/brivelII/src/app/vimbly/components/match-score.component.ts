import {
  afterNextRender,
  Component,
  DestroyRef,
  inject,
  input,
  inputBinding,
  model,
  twoWayBinding,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { scorePanel } from '@app/events/events.screens';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';

/** The result of a match that was played, and what happened in it. */
@Component({ selector: 'app-match-score', template: `<ng-container #place />` })
export class MatchScoreComponent {
  readonly event = model.required<EventFixture>();
  readonly currentClub = input.required<ClubRecord>();
  readonly teams = input<ContactLabel[]>([]);

  private readonly place = viewChild.required('place', { read: ViewContainerRef });

  constructor() {
    const destroyed = inject(DestroyRef);
    afterNextRender(async () => {
      const panel = await scorePanel();
      if (destroyed.destroyed) return;
      this.place().createComponent(panel, {
        bindings: [
          twoWayBinding('event', this.event),
          inputBinding('currentClub', this.currentClub),
          inputBinding('eventContactLabels', this.teams),
          inputBinding('noPhoto', () => true),
        ],
      });
    });
  }
}
