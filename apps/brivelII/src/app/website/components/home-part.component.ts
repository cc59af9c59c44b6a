/*
 * Draws a collapsible card whose open state isn't its own: it is open while `openPart` equals its
 * `part`. When the parent binds the same value to several cards, opening one writes its name there
 * and thereby closes the others. The switch for `isOn` is independent of that, so a section that
 * is off can still be opened. An open card is highlighted and scrolled into view.
 */
import { afterRenderEffect, Component, computed, ElementRef, inject, input, model } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A section in the settings of the home page: a summary, a switch, and its settings while it is open. */
@Component({
  selector: 'app-home-part',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="top">
      <button type="button" [attr.aria-expanded]="isOpen()" (click)="toggle()">
        <b>{{ heading() | translate }}</b>
        <span class="soft clip">{{ isOn() === false ? ('website.home.off' | translate) : summary() }}</span>
      </button>
      @if (isOn() !== undefined) {
        <ion-toggle
          [checked]="isOn()"
          [attr.aria-label]="'website.home.show' | translate: { part: heading() | translate }"
          (ionChange)="isOn.set($event.detail.checked)"
        />
      }
      <ion-icon
        size="small"
        aria-hidden="true"
        [name]="isOpen() ? 'chevron-up' : 'chevron-down'"
        (click)="toggle()"
      />
    </div>
    @if (isOpen()) {
      <div class="inside"><ng-content /></div>
    }
  `,
  styles: `
    :host {
      scroll-margin: var(--space-4);
      padding: 0;
    }
    :host(.lit) {
      box-shadow: 0 0 0 2.5px var(--first-text);
    }
    .top {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      padding-inline-end: var(--space-4);
    }
    button {
      flex: 1;
      min-inline-size: 0;
      padding: var(--space-3) 0 var(--space-3) var(--space-4);
      border-radius: var(--radius-card);
      text-align: start;
    }
    b,
    button span {
      display: block;
    }
    b {
      font: var(--text-name);
    }
    button span::first-letter {
      text-transform: uppercase;
    }
    .top > ion-icon {
      color: var(--ink-soft);
      cursor: pointer;
    }
    ion-toggle {
      flex: none;
    }
    .inside {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
      padding: var(--space-4);
      border-block-start: 1px solid var(--line);
    }
  `,
  host: { class: 'card', '[class.lit]': 'isOpen()' },
})
export class HomePartComponent {
  /**
   * Serves as the identity of the section and as the end of its translation key, so it must be
   * unique among sections that share `openPart` and must have a matching text.
   */
  readonly part = input.required<string>();
  /**
   * Already finished text, unlike the heading. It gives way to the "off" text while `isOn` is
   * false.
   */
  readonly summary = input('');
  /** Undefined if the section can't be switched off. */
  readonly isOn = model<boolean | undefined>(undefined);
  /** The name of the section that is open. Opening one section closes the previous one. */
  readonly openPart = model<string>();
  /**
   * With `openPart` undefined no section matches, so all of them are closed.
   */
  protected readonly isOpen = computed(() => this.openPart() === this.part());
  /**
   * For the part 'news' this would be the key 'website.home.news'.
   */
  protected readonly heading = computed(() => `website.home.${this.part()}`);

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // Runs after rendering because the contents of the section only exist in the page once it is
    // open; scrolling earlier would go by the height of the closed card. 'nearest' leaves the page
    // where it is if the card is already fully visible.
    afterRenderEffect(() => {
      if (this.isOpen()) {
        element.scrollIntoView({ block: 'nearest' });
      }
    });
  }

  protected toggle(): void {
    // Closing clears the shared value, and opening overwrites it. If 'a' is open and 'b' is
    // toggled, the value becomes 'b', and toggling 'b' again makes it undefined.
    this.openPart.set(this.isOpen() ? undefined : this.part());
  }
}
