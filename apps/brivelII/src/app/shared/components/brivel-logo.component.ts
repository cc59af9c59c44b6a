import { Component } from '@angular/core';

/** The name "Brivel" in the style of the logo, in the colour of the text around it. */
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
