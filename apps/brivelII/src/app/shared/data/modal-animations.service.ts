import { Injectable } from '@angular/core';
import type { Animation, AnimationBuilder } from '@ionic/angular';
import { createAnimation } from '@ionic/core/components';

type Move = [opacity: number, shift: string];
const seen: Move = [1, '0'];

/** Lets full-screen modals slide in from the right and out again. */
@Injectable({ providedIn: 'root' })
export class ModalAnimationsService {
  enterFromRight(): AnimationBuilder {
    return (modal) => slide(modal, [0.9, '100%'], seen).easing('ease').duration(300);
  }

  leaveToRight(): AnimationBuilder {
    return (modal) => slide(modal, seen, [0.9, '100%']).easing('ease-out').duration(250);
  }

  leaveToLeft(): AnimationBuilder {
    return (modal) => slide(modal, seen, [0.9, '-100%']).easing('ease-out').duration(250);
  }

  enterInstant(): AnimationBuilder {
    return (modal) => slide(modal, [0, '100%'], seen).easing('ease-in').duration(1);
  }

  leaveInstant(): AnimationBuilder {
    return (modal) => this.enterInstant()(modal).direction('reverse');
  }
}

function slide(modal: HTMLElement, from: Move, to: Move): Animation {
  const inside = modal.shadowRoot ?? modal;
  const enters = to === seen;
  const backdrop = 'var(--backdrop-opacity)';
  return createAnimation().addAnimation([
    createAnimation()
      .addElement(inside.querySelector('ion-backdrop') as HTMLElement)
      .fromTo('opacity', enters ? 0.01 : backdrop, enters ? backdrop : 0.01),
    createAnimation()
      .addElement(inside.querySelector('.modal-wrapper') as HTMLElement)
      .keyframes([
        { offset: 0, opacity: from[0], transform: `translateX(${from[1]})` },
        { offset: 1, opacity: to[0], transform: `translateX(${to[1]})` },
      ]),
  ]);
}

const animations = new ModalAnimationsService();
export const enterAnimation = animations.enterFromRight();
export const leaveAnimation = animations.leaveToRight();
