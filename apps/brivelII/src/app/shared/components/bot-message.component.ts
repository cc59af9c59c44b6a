/*
 * Draws one structured bot reply: heading, text, cards, pictures and buttons, each only if the
 * reply has it. The lists pass through `toValidList` first, so a faulty list can't break the
 * template. A click on a button emits that button, while a click on a card either plays its video
 * here or emits the card through the same output. While `preRendering` is set, cards and buttons
 * are replaced by placeholders, so nothing can be chosen yet, but heading, text and pictures
 * already appear.
 */
import { Component, inject, input, output } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { BotAction, BotCard, BotRichResponse } from '@common/wire/chats';
import { ModalService } from '../modal.service';
import { SafePipe } from '../pipes/safe.pipe';
import { videoPlayer } from '../shared.screens';

/** A reply from the support bot, with cards, pictures and buttons. The page that contains this component runs the buttons' actions. */
@Component({
  selector: 'app-bot-message',
  imports: [ionic, SafePipe],
  template: `
    @let response = jsonObject();
    @if (response.heading; as heading) {
      <h3>{{ heading }}</h3>
    }
    @if (response.text; as text) {
      <p [innerHTML]="text | safe: 'message'"></p>
    }
    @if (toValidList(response.card).length) {
      @if (preRendering()) {
        <ion-skeleton-text class="card" />
      } @else {
        <div class="cards" tabindex="0">
          @for (card of toValidList(response.card); track $index) {
            <button
              type="button"
              class="card"
              [disabled]="!hasCardAction(card)"
              (click)="playVideoOrEmitAction(card)"
            >
              <span class="picture">
                <img alt="" [src]="card.img ? toMediaUrl(card.img) : './assets/gfx/placeHolder.png'" />
                @if (card.video?.fileName) {
                  <ion-icon name="play" [class.dark]="card.butTheme === 'dark'" />
                }
              </span>
              <b>{{ card.title }}</b>
              <span>{{ card.text }}</span>
            </button>
          }
        </div>
      }
    }
    @for (picture of toValidList(response.media); track $index) {
      <img
        alt=""
        class="media"
        [class.portrait]="picture.orientation === 'portrait'"
        [src]="toMediaUrl(picture.img)"
      />
    }
    @for (button of toValidList(response.buttons); track $index) {
      @if (preRendering()) {
        <ion-skeleton-text class="button" />
      } @else {
        <ion-button size="small" [fill]="toButtonFill(button.fill)" (click)="actionChosen.emit(button)">{{
          button.label
        }}</ion-button>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      justify-items: start;
      padding-block: var(--space-2);
    }
    h3 {
      font: var(--text-name);
    }
    .cards {
      display: flex;
      gap: var(--space-2);
      max-inline-size: 100%;
      overflow-x: auto;
      scroll-snap-type: x mandatory;
    }
    .card {
      flex: 0 0 200px;
      display: flex;
      flex-direction: column;
      gap: var(--space-1);
      padding: var(--space-3);
      border: 1px solid var(--line);
      box-shadow: none;
      color: var(--ink);
      text-align: start;
      scroll-snap-align: start;
    }
    .card span:last-child {
      color: var(--ink-soft);
      font: var(--text-small);
    }
    ion-skeleton-text.card {
      inline-size: 200px;
      block-size: 90px;
    }
    ion-skeleton-text.button {
      inline-size: 120px;
      block-size: 36px;
    }
    .picture {
      position: relative;
      display: grid;
      place-items: center;
      inline-size: 100%;
      aspect-ratio: 16 / 9;
      overflow: hidden;
      border-radius: 12px;
      background: var(--line);
    }
    .picture img {
      position: absolute;
      inline-size: 100%;
      block-size: 100%;
      object-fit: cover;
    }
    .picture ion-icon {
      position: relative;
      padding: var(--space-2);
      border-radius: 50%;
      background: var(--card);
      color: var(--ink);
      font-size: 24px;
    }
    .picture ion-icon.dark {
      background: var(--ink);
      color: var(--card);
    }
    .media {
      inline-size: 100%;
      aspect-ratio: 16 / 9;
      border-radius: 12px;
      object-fit: cover;
    }
    .media.portrait {
      inline-size: 60%;
      aspect-ratio: 3 / 4;
    }
  `,
})
export class BotMessageComponent {
  private readonly modals = inject(ModalService);

  readonly jsonObject = input.required<BotRichResponse>();
  /** Shows grey placeholders instead of buttons and links. */
  readonly preRendering = input(false);

  /**
   * Carries the whole button or card that was clicked. Cards with a video never arrive here,
   * because this component plays the video itself.
   */
  readonly actionChosen = output<BotAction>();

  /**
   * Templates can only reach members of the component, so the imported function needs this field.
   */
  protected readonly toMediaUrl = toMediaUrl;

  /**
   * Leaves out empty entries, and returns an empty list if the value is no list. People write the bot's replies by hand,
   * so they can contain mistakes.
   */
  protected toValidList<T>(items: T[] | undefined): T[] {
    // Keeps the order: `[a, null, b]` becomes `[a, b]`, and a single object without a list around
    // it becomes `[]`. The result is a new array at each call, and the template calls this again
    // whenever it is checked. It therefore tracks entries by `$index`, which lets the drawn
    // elements stay.
    return Array.isArray(items) ? items.filter(Boolean) : [];
  }

  protected toButtonFill(fill: string | undefined): 'clear' | 'outline' | 'solid' {
    // The comparison is exact: "solid" stays as it is, but "Solid", an unknown word or a missing
    // value becomes "outline".
    const isSupported = fill === 'clear' || fill === 'solid';
    return isSupported ? fill : 'outline';
  }

  /**
   * Decides whether the card's button is enabled. It has to know every kind of action that a card
   * can have: with a new kind that is missing here, the card would be drawn but couldn't be
   * clicked. Empty strings count as no action.
   */
  protected hasCardAction(card: BotCard): boolean {
    return !!(card.video?.fileName || card.funcName || card.appPath || card.externalLink);
  }

  /**
   * The video has priority. A card with both a video and an `appPath` only plays the video, and
   * its path is not emitted.
   */
  protected async playVideoOrEmitAction(card: BotCard): Promise<void> {
    const videoFile = card.video?.fileName;
    if (!videoFile) {
      // The template disables cards without any action, so a card that gets here has a `funcName`,
      // an `appPath` or an `externalLink`.
      this.actionChosen.emit(card);
      return;
    }

    const source = toMediaUrl(videoFile);
    // Without a picture, the player gets an empty poster, not the placeholder image that the card
    // itself shows.
    const poster = card.img ? toMediaUrl(card.img) : '';
    const title = card.title ?? '';
    await this.modals.open(videoPlayer, { source, poster, title }, { cssClass: 'image-preview-modal' });
  }
}
