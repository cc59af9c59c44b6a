import { Component } from '@angular/core';

/** A drawing of the back of a shirt. Set its colours with `--shirt`, `--shirt-edge` and `--shirt-trim`. */
@Component({
  selector: 'app-shirt',
  template: `
    <svg
      viewBox="0 0 64 80"
      fill="var(--shirt)"
      stroke="var(--shirt-edge)"
      stroke-width="1.2"
      aria-hidden="true"
    >
      <path
        d="M22.5 2.8c3 6.4 16 6.4 19 0l8.7 2.6c3 .9 5 2.6 6.3 5.2l5.9 12c.7 1.4.3 2.7-1 3.4l-6.3 3.4c-.9.5-1.6.4-2.1-.3V73c0 3.2-1.6 4.8-4.8 4.8H15.8C12.6 77.8 11 76.2 11 73V29.1c-.5.7-1.2.8-2.1.3L2.6 26c-1.3-.7-1.7-2-1-3.4l5.9-12c1.3-2.6 3.3-4.3 6.3-5.2z"
      />
      <path
        d="M22.2 2.6c3 6.8 16.6 6.8 19.6 0M2.4 24l7.9 4.300M61.6 24l-7.9 4.3"
        fill="none"
        stroke="var(--shirt-trim)"
        stroke-width="3.2"
      />
    </svg>
  `,
  styles: `
    :host {
      display: block;
    }
    svg {
      display: block;
      inline-size: 100%;
      block-size: 100%;
      overflow: visible;
    }
  `,
})
export class ShirtComponent {}
