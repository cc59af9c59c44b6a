/*
 * Loads the score panel on demand and creates it at a placeholder once it is available. The inputs
 * are handed over as signal bindings, so later changes reach the existing panel, and edits of the
 * event travel back through the `event` model.
 */
import {
  afterRenderEffect,
  Component,
  input,
  inputBinding,
  model,
  twoWayBinding,
  untracked,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { scorePanel } from '@app/events/events.screens';
import { lazySignal } from '@app/shared/data/lazy-signal';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';

/** Shows the result of a match and its statistics. */
@Component({ selector: 'app-match-score', template: `<ng-container #place />` })
export class MatchScoreComponent {
  readonly event = model.required<EventFixture>();
  readonly currentClub = input.required<ClubRecord>();
  readonly teams = input<ContactLabel[]>([]);

  private readonly place = viewChild.required('place', { read: ViewContainerRef });

  private readonly panel = lazySignal(scorePanel);

  constructor() {
    afterRenderEffect(() => {
      const panel = this.panel();
      if (panel) {
        // The effect should depend on the loaded panel alone. If signals read during creation were
        // tracked, a change in one of them could insert a second panel.
        untracked(() => this.show(panel));
      }
    });
  }

  private show(panel: Awaited<ReturnType<typeof scorePanel>>): void {
    this.place().createComponent(panel, {
      bindings: [
        twoWayBinding('event', this.event),
        inputBinding('currentClub', this.currentClub),
        inputBinding('eventContactLabels', this.teams),
        inputBinding('noPhoto', () => true),
      ],
    });
  }
}
