/*
 * Draws one of several inline SVG scenes, chosen by the required input, and colours it with CSS
 * variables, so that it follows the club's colours. The drawing area is 360 by 150 units, and the
 * element is always 150px high. In a wider card the scene keeps its size and stays in the middle,
 * while the ground, drawn from -600 to 960, runs on to both sides. This needs the visible overflow
 * of the SVG, and the host clips what sticks out. The picture is hidden from screen readers, so it
 * mustn't be the only carrier of information.
 */
import { Component, input } from '@angular/core';

/**
 * Each name has its own case in the template. There is no default case, so a name added only here
 * would give an empty picture.
 */
export type FundraisingScene = 'rewards' | 'lottery' | 'story' | 'talk' | 'next';

/** A small illustration for the top of a card, in the club's colours. */
@Component({
  selector: 'app-fundraising-picture',
  template: `
    <svg viewBox="0 0 360 150" aria-hidden="true">
      @switch (scene()) {
        @case ('rewards') {
          <path class="line" d="M-600 122h1560" />
          <path class="first" d="M128 58h66l8 64h-82z" />
          <path class="line" d="M144 66v-14a17 17 0 0 1 34 0v14" />
          <path class="second" d="M150 88l11 10 11-10 6 5-7 8v15h-20v-15l-7-8z" />
          <path class="line dashes" d="M212 62c24-26 48-26 66 6" />
          <circle class="second edge" cx="232" cy="48" r="9" />
          <circle class="second edge" cx="262" cy="50" r="9" />
          <path class="first" d="M262 78h44c0 24-10 34-22 34s-22-10-22-34zM278 112h12v10h-12z" />
          <path class="line" d="M262 84h-10c0 14 6 18 13 18M306 84h10c0 14-6 18-13 18" />
          <path class="second edge" d="M50 92h46v30H50z" />
          <path class="line" d="M73 92v30M50 104h46" />
        }
        @case ('lottery') {
          <path class="line" d="M-600 122h1560" />
          <path class="card" d="M44 50h118v18a9 9 0 0 0 0 18v18H44V86a9 9 0 0 0 0-18z" />
          <path class="line" d="M134 54v46" stroke-dasharray="5 5" />
          <path class="line" d="M62 68h54M62 82h34" />
          @for (ball of balls; track ball.number) {
            <circle
              class="edge"
              [class.first]="ball.isFirst"
              [class.second]="!ball.isFirst"
              [attr.cx]="ball.x"
              [attr.cy]="ball.y"
              r="22"
            />
            <text
              [class.onFirst]="ball.isFirst"
              [class.onSecond]="!ball.isFirst"
              [attr.x]="ball.x"
              [attr.y]="ball.y + 7"
            >
              {{ ball.number }}
            </text>
          }
        }
        @case ('story') {
          <path class="pitch" d="M-600 108h1560v42H-600z" />
          <path class="line" d="M62 108V34M298 108V34" />
          <path class="second edge" d="M42 20h40v18H42zM278 20h40v18h-40z" />
          <path class="glow" d="M42 38h40l60 70H14zM278 38h40l28 70H218z" />
          <path class="first" d="M126 78l54-26 54 26v30H126z" />
          <path class="second" d="M144 84h16v12h-16zM200 84h16v12h-16zM172 84h16v24h-16z" />
        }
        @case ('talk') {
          <path class="line" d="M-600 130h1560" />
          <rect class="first" x="104" y="22" width="152" height="92" rx="12" />
          <path class="second" d="M164 46l40 22-40 22z" />
          <path class="line" d="M160 130l8-16h24l8 16" />
          <path class="card" d="M276 36h54a8 8 0 0 1 8 8v22a8 8 0 0 1-8 8h-32l-14 12V74h-8z" />
          <path class="line" d="M288 50h36M288 61h24" />
        }
        @case ('next') {
          <path class="pitch" d="M-600 118h1560v32H-600z" />
          <path class="line" d="M180 130V24" />
          <path class="first" d="M120 32h104l18 15-18 15H120z" />
          <path class="second edge" d="M240 72H142l-18 14 18 14h98z" />
          <circle class="card" cx="76" cy="118" r="13" />
          <path class="line" d="M69 114l7-5 7 5-3 8h-8z" />
        }
      }
    </svg>
  `,
  styles: `
    :host {
      display: block;
      flex: none;
      overflow: hidden;
      background: var(--first-tint);
    }
    svg {
      display: block;
      inline-size: 100%;
      block-size: 150px;
      overflow: visible;
    }
    .first {
      fill: var(--club-first);
      stroke: var(--first-edge);
      stroke-width: 2;
    }
    .second {
      fill: var(--club-second);
    }
    .edge {
      stroke: var(--second-edge);
      stroke-width: 2;
    }
    .pitch {
      fill: var(--pitch);
    }
    .card {
      fill: var(--card);
      stroke: var(--ink);
      stroke-width: 2;
    }
    .glow {
      fill: var(--card);
      opacity: 0.6;
    }
    .line {
      fill: none;
      stroke: var(--ink);
      stroke-width: 3;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
    .dashes {
      stroke-dasharray: 2 8;
    }
    text {
      font: 850 condensed 20px var(--font);
      text-anchor: middle;
    }
    .onFirst {
      fill: var(--on-first);
    }
    .onSecond {
      fill: var(--on-second);
    }
  `,
})
export class FundraisingPictureComponent {
  /**
   * Switching to another scene replaces the shapes inside the same SVG element.
   */
  readonly scene = input.required<FundraisingScene>();

  /**
   * The lottery balls form a pyramid, with three below and two above. Each has a radius of 22, so
   * a centre at y = 100 puts its lowest point at 122, exactly on the ground line. Neighbours are
   * 46 apart, which leaves room for the outlines, and each upper ball sits midway between two
   * lower ones: (204 + 250) / 2 = 227. The template writes the number 7 units below the centre,
   * because SVG places text by its baseline. `isFirst` selects the fill and the matching text
   * colour together. The numbers must be unique, because the loop tracks the balls by them.
   */
  protected readonly balls = [
    { number: 7, x: 204, y: 100, isFirst: true },
    { number: 11, x: 250, y: 100, isFirst: false },
    { number: 4, x: 296, y: 100, isFirst: true },
    { number: 23, x: 227, y: 61, isFirst: false },
    { number: 9, x: 273, y: 61, isFirst: true },
  ];
}
