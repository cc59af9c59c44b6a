/*
 * Renders the structured part of an assistant's answer and opens whatever its cards and buttons
 * lead to. An action has either an address on the web, found by outsideOf(), or a destination
 * within the app, which GotoPageService knows. leads() and open() ask these two in the same way,
 * so an enabled button has somewhere to go. Actions without a destination are still drawn, but
 * disabled.
 */
import { Component, computed, inject, input } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { BotAction, BotRichResponse } from '@common/wire/website';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { addIcons } from 'ionicons';
import { playCircle } from 'ionicons/icons';

/** What the assistant answers beside its text: cards and buttons that lead on, and pictures. */
@Component({
  selector: 'app-bot-message',
  imports: [IonButton, IonIcon, SafePipe],
  template: `
    @let answer = jsonObject();
    @if (answer.heading) {
      <h3>{{ answer.heading }}</h3>
    }
    @if (answer.text) {
      <p [innerHTML]="answer.text | safe: 'html'"></p>
    }
    @if (cards().length) {
      <div class="cards" tabindex="0">
        @for (card of cards(); track $index) {
          <button type="button" class="card" [disabled]="!card.leads" (click)="open(card)">
            <span class="picture">
              @if (card.img) {
                <img alt="" [src]="card.img" />
              }
              @if (card.video?.fileName) {
                <ion-icon name="play-circle" [class.dark]="card.butTheme === 'dark'" />
              }
            </span>
            @if (card.title) {
              <b>{{ card.title }}</b>
            }
            @if (card.text) {
              <span class="soft">{{ card.text }}</span>
            }
          </button>
        }
      </div>
    }
    @for (picture of answer.media; track $index) {
      <img class="media" alt="" [class.portrait]="picture.orientation === 'portrait'" [src]="picture.img" />
    }
    @for (button of answer.buttons; track $index) {
      <ion-button
        size="small"
        [fill]="button.fill ?? 'outline'"
        [disabled]="!leads(button)"
        (click)="open(button)"
      >
        {{ button.label }}
      </ion-button>
    }
  `,
  styles: `
    :host {
      display: grid;
      justify-items: start;
      gap: var(--space-2);
      min-inline-size: 0;
    }
    h3 {
      font: var(--text-name);
    }
    .cards {
      display: flex;
      gap: var(--space-3);
      max-inline-size: 100%;
      padding-block: 2px var(--space-2);
      overflow-x: auto;
      scroll-snap-type: x mandatory;
    }
    .card {
      flex: none;
      display: grid;
      align-content: start;
      gap: var(--space-1);
      inline-size: 200px;
      padding: 0 0 var(--space-3);
      overflow: hidden;
      scroll-snap-align: start;
      text-align: start;
      font: var(--text-small);
    }
    .card > :is(b, .soft) {
      padding-inline: var(--space-3);
    }
    .picture {
      position: relative;
      display: grid;
      place-items: center;
      block-size: 112px;
      background: var(--sunk);
    }
    .picture > * {
      grid-area: 1 / 1;
    }
    .picture img {
      inline-size: 100%;
      block-size: 112px;
      object-fit: cover;
    }
    ion-icon {
      font-size: 44px;
      color: white;
    }
    .dark {
      color: var(--ink);
    }
    .media {
      inline-size: 100%;
      max-inline-size: 320px;
      border-radius: var(--radius-control);
    }
    .portrait {
      max-inline-size: 180px;
    }
  `,
})
export class BotMessageComponent {
  private readonly browser = inject(SafariViewControllerService);
  private readonly links = inject(GotoPageService);

  readonly jsonObject = input.required<BotRichResponse>();

  /**
   * Works out for each card whether it leads anywhere, so that the template can disable the
   * others. The cards are copied, which leaves the answer itself unchanged.
   */
  protected readonly cards = computed(() => {
    const { card = [] } = this.jsonObject();
    // An answer may have something other than a list here, such as null, which the default value
    // above doesn't replace. It then has no cards, and the rest of the answer is still shown.
    return Array.isArray(card) ? card.map((one) => ({ ...one, leads: this.leads(one) })) : [];
  });

  constructor() {
    // Registers the drawing for the play-circle icon that the template puts on video cards.
    addIcons({ playCircle });
  }

  /**
   * Must accept the same actions as open(). If it accepted more, a person could press a button
   * that does nothing.
   */
  protected leads(action: BotAction): boolean {
    return !!outsideOf(action) || this.links.leads(action);
  }

  protected async open(action: BotAction): Promise<void> {
    const address = outsideOf(action);
    // An address on the web comes first. If an action also has a destination within the app, only
    // the browser opens.
    if (address) await this.browser.openUrl(address);
    else if (this.links.leads(action)) await this.links.open(action);
  }
}

/** A video or a page outside the app. */
function outsideOf({ video, externalLink }: BotAction): string | undefined {
  // An empty file name counts as missing, so the external link is used instead. This is why the
  // line has || and not ??.
  const address = video?.fileName || externalLink || '';
  // Accepts only addresses that start with http or https, in upper or lower case. A file name like
  // "clip.mp4" or a relative path gives undefined, and the caller then tries the destinations
  // within the app.
  return /^https?:\/\//i.test(address) ? address : undefined;
}
