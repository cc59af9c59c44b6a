/*
 * Draws one event with the website's own stylesheet instead of the app's look. The event passes
 * through publishedEvent, which removes players who have not agreed to be named, before it reaches
 * the component that draws it. The style overrides use ::ng-deep because the elements belong to
 * that child component.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { ModalScreen } from '@app/shared/modal.service';
import { PublishEventComponent } from '../render/components/publish-event.component';
import { hasAgreedToBeNamed } from '../render/drawn-members.service';
import type { OpenEvent } from '../render/site-open-event.service';
import { siteStylesheetUrl } from '../render/site-shell';

/** Shows an event as on the website, for an automated browser that takes a picture of it. */
@Component({
  selector: 'app-publish-event-page',
  imports: [PublishEventComponent],
  template: `<app-publish-event [openEvent]="publishedEvent()" [currentClub]="currentClub()" />`,
  styles: `
    :host {
      display: block;
      overflow: auto;
      padding: 24px;
      background: var(--sunk);
    }
    /* Replace the styles that the app has for the same class names. */
    :host ::ng-deep .event {
      display: block;
    }
    :host ::ng-deep .date {
      inline-size: 104px;
    }
  `,
})
export class PublishEventPage extends ModalScreen<void> {
  /**
   * The club must be available at once, because requireSync makes toSignal throw otherwise.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly openEvent = input.required<OpenEvent>();

  protected readonly publishedEvent = computed<OpenEvent>(() => {
    const { selectedTeam, ...otherFields } = this.openEvent();
    // A removed player leaves undefined in the same place, so the others keep their positions: A,
    // B, C without B's agreement becomes A, undefined, C.
    const namedPlayers = selectedTeam.map((player) => (hasAgreedToBeNamed(player) ? player : undefined));
    return { ...otherFields, selectedTeam: namedPlayers };
  });

  constructor() {
    super();
    // Requested in the constructor, before the template is first drawn.
    inject(EventPublishService).loadStyle(siteStylesheetUrl, 'site-style');
  }
}
