import { afterNextRender, Component, ElementRef, inject, signal } from '@angular/core';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * A button for people who use the keyboard. It moves the focus from a long list to the page beside the list. The button is
 * only visible while it has the focus.
 */
@Component({
  selector: 'app-skip-list',
  imports: [TranslatePipe],
  template: `
    @if (hasDetailPane()) {
      <button type="button" (click)="focusDetailPane()">{{ 'shared.skipList' | translate }}</button>
    }
  `,
  styles: `
    button {
      position: absolute;
      z-index: 11;
      inset: var(--space-2) auto auto var(--space-4);
      min-block-size: var(--touch);
      padding-inline: var(--space-4);
      border-radius: var(--radius-control);
      background: var(--card);
      font: var(--text-name);
    }
    button:not(:focus) {
      clip-path: inset(50%);
      pointer-events: none;
    }
    @media (width < 769px) {
      :host {
        display: none;
      }
    }
  `,
})
export class SkipListComponent {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly hasDetailPane = signal(false);

  constructor() {
    afterNextRender(() => this.hasDetailPane.set(!!this.findDetailPane()));
  }

  protected focusDetailPane(): void {
    const headingsAndPages = this.findDetailPane()?.querySelectorAll<HTMLElement>('h1, h2, .ion-page') ?? [];
    const visibleElements = [...headingsAndPages].filter(isElementVisible);
    const firstHeading = visibleElements.find((element) => !element.matches('.ion-page'));
    const target = firstHeading ?? visibleElements[0];
    if (!target) return;

    // Headings can only get the focus if they have a `tabIndex`.
    target.tabIndex = -1;
    target.focus();
  }

  private findDetailPane() {
    return this.host.closest('.panes')?.querySelector(':scope > ion-router-outlet');
  }
}
