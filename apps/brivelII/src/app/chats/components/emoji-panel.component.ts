/*
 * Shows a fixed grid of emojis and reports each tapped one to the parent. The panel never hides
 * itself: the parent removes it on `closed`, or after a pick whose `staysOpen` is false. The
 * toggle in the header only changes that flag for later picks.
 */
import { Component, output, signal } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** The emojis that club members use most. */
const EMOJI_LIST =
  '😀 😁 😂 🤣 😊 😇 🙂 😉 😍 😘 😜 🤪 🤔 🤫 😴 😎 🥳 😬 🙄 😳 🥺 😢 😭 😤 😡 🤯 🥶 🥵 🤒 🤕 🤢 😱 👍 👎 👌 ✌️ 🤞 🤙 👋 👏 🙌 🙏 💪 🤝 ' +
  '❤️ 🧡 💛 💚 💙 💜 🖤 💔 🔥 ⭐ ✨ 💯 ✅ ❌ ❗ ❓ ⚽ 🏀 🏈 ⚾ 🎾 🏐 🏉 🏑 🏏 🥅 🏸 🏓 🥊 🚴 🏃 🏊 🏆 🥇 🥈 🥉 🏅 📣 ⏰ 📅 📍 ' +
  '☀️ ⛅ 🌧️ ⛈️ ❄️ 💨 🎉 🎂 🎁 🍻 🍷 ☕ 🍕 🍔 🍟 🍎 🚗 🚌 🚲 👟 🧦 🧤 👕 🎒 💷 💶 📷 🩹';

@Component({
  selector: 'app-emoji-panel',
  imports: [ionic, TranslatePipe],
  template: `
    <header>
      <button
        type="button"
        [attr.aria-label]="'emojis.several' | translate"
        [attr.aria-pressed]="multiEmojis()"
        (click)="multiEmojis.set(!multiEmojis())"
      >
        <ion-icon [name]="multiEmojis() ? 'duplicate' : 'duplicate-outline'" />
      </button>
      <button type="button" [attr.aria-label]="'Close' | translate" (click)="closed.emit()">
        <ion-icon name="close-outline" />
      </button>
    </header>
    <div class="all">
      @for (emoji of emojis; track emoji) {
        <button type="button" (click)="pickEmoji(emoji)">{{ emoji }}</button>
      }
    </div>
  `,
  styles: `
    :host {
      display: block;
      margin-block-end: var(--space-2);
      border-radius: var(--radius-card);
      background: var(--page);
    }
    header {
      display: flex;
      justify-content: end;
    }
    button {
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
      border-radius: var(--radius-control);
      font-size: 24px;
    }
    .all button:hover {
      background: var(--sunk);
    }
    .all {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(var(--touch), 1fr));
      justify-items: center;
      max-block-size: 220px;
      padding: 0 var(--space-2) var(--space-2);
      overflow-y: auto;
    }
  `,
})
export class EmojiPanelComponent {
  /** The chosen emoji, and whether the panel stays open to choose another. */
  readonly picked = output<{ emoji: string; staysOpen: boolean }>();
  /**
   * Emitted by the close button only, not by a pick.
   */
  readonly closed = output<void>();

  /**
   * Splitting at spaces keeps emojis whole that consist of several code points, such as ✌️. Each
   * part of the list except the last must end with a space, or two emojis would share a button. An
   * emoji may occur only once, because it is also the key in the template's loop.
   */
  protected readonly emojis = EMOJI_LIST.split(' ');
  /**
   * Starts as false whenever the panel is created, so choosing several emojis must be switched on
   * each time.
   */
  protected readonly multiEmojis = signal(false);

  protected pickEmoji(emoji: string): void {
    this.picked.emit({ emoji, staysOpen: this.multiEmojis() });
  }
}
