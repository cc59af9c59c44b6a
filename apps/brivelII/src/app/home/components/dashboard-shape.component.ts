/*
 * Draws grey shapes where the home page will appear: optionally a header band, then a card with
 * three events, then a card with a picture. The numbers in the template are the widths of the text
 * bars in percent, so the first event gets bars of 45, 80 and 35 percent. Nothing is loaded here;
 * the two inputs alone decide which parts are drawn. The host is marked as busy for assistive
 * technology for as long as the placeholder exists.
 */
import { booleanAttribute, Component, input } from '@angular/core';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import { ionic } from '@app/shared/ionic';

/** A placeholder for the home page, with about the same height, until the person and their club are known. */
@Component({
  selector: 'app-dashboard-shape',
  imports: [ionic, ShirtComponent],
  template: `
    @if (showHeader()) {
      <header class="band">
        <span class="avatar"></span>
        <div><span class="crest"></span><span class="name"></span></div>
      </header>
    }
    <div class="card list">
      @for (
        widths of [
          [45, 80, 35],
          [40, 55, 50],
          [50, 70, 35],
        ];
        track $index
      ) {
        <div class="event">
          <span class="date"><app-shirt /></span>
          <div>
            @for (width of widths; track $index) {
              <ion-skeleton-text [style.inline-size.%]="width" />
            }
          </div>
        </div>
      }
    </div>
    @if (!onlyEvents()) {
      <div class="card"><ion-skeleton-text class="picture" /></div>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-5);
    }
    /* Fill the whole screen, so that the content below only appears when its position is final. */
    :host(.filling) {
      align-content: start;
      min-block-size: 100dvh;
    }
    .band {
      display: grid;
      gap: var(--space-3);
      margin: calc(-1 * var(--space-4)) calc(-1 * var(--space-4)) 0;
    }
    .band > div {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    .avatar,
    .crest,
    .name {
      background: color-mix(in oklab, var(--on-first) 16%, transparent);
    }
    .crest {
      inline-size: 76px;
      block-size: 86px;
      border-radius: var(--radius-control);
    }
    .name {
      inline-size: 55%;
      block-size: 40px;
      border-radius: var(--radius-control);
    }
    .event {
      grid-template-columns: auto 1fr;
    }
    app-shirt {
      position: absolute;
      inset: 0;
    }
    .picture {
      block-size: 180px;
    }
  `,
  host: { 'aria-busy': 'true', '[class.filling]': 'onlyEvents()' },
})
export class DashboardShapeComponent {
  /** Whether to start with a placeholder for the club's header, as on a phone. */
  readonly showHeader = input(false);
  /**
   * Leaves out the picture card and also sets the class `filling` on the host, which makes it at
   * least as high as the screen. Because of `booleanAttribute`, the bare attribute `onlyEvents` in
   * a template counts as true. The input for the header has no such transform and needs a bound
   * boolean.
   */
  readonly onlyEvents = input(false, { transform: booleanAttribute });
}
