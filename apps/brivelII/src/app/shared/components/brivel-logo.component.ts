import { Component } from '@angular/core';

/** The product's name in its own letters, in the colour of the text around it. */
@Component({
  selector: 'app-brivel-logo',
  template: 'Brivel',
  styles: `
    :host {
      font: var(--kit-title);
      letter-spacing: -0.02em;
    }
  `,
})
export class BrivelLogoComponent {}
