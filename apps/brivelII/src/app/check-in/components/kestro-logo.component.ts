import { Component } from '@angular/core';

/** The logo of the check-in, in the colour of the text around it. */
@Component({
  selector: 'app-kestro-logo',
  template: `
    <svg viewBox="0 0 24 24" aria-hidden="true">
      <path d="M12 1.5a8.5 8.5 0 0 0-8.5 8.5c0 6 8.5 12.5 8.5 12.5s8.5-6.5 8.5-12.5A8.5 8.5 0 0 0 12 1.5z" />
      <path class="tick" d="m8 10.2 2.9 2.9 5.3-5.6" />
    </svg>
    Kestro
  `,
  styles: `
    :host {
      display: inline-flex;
      align-items: center;
      gap: 0.2em;
      font: var(--kit-title);
      letter-spacing: -0.02em;
      white-space: nowrap;
    }
    svg {
      inline-size: 1.1em;
      fill: currentcolor;
    }
    .tick {
      fill: none;
      stroke: var(--behind, var(--club-first));
      stroke-width: 2.6;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
  `,
})
export class KestroLogoComponent {}
