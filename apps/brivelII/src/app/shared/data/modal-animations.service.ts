/*
 * Builds the Ionic animations that move a modal's content sideways while its backdrop fades. The
 * service's methods return builders that take the modal element, and createSlideAnimation turns a
 * start and an end position into one combined animation. The builders then set easing and duration
 * on that parent, from which the two inner animations inherit them.
 */
import { Service } from '@angular/core';
import type { Animation, AnimationBuilder } from '@ionic/angular';
import { createAnimation } from '@ionic/core/components';

type ModalPosition = [opacity: number, shift: string];
const FULLY_VISIBLE: ModalPosition = [1, '0'];

/** Lets full-screen modals slide in from the right and out again. */
@Service()
export class ModalAnimationsService {
  enterFromRight(): AnimationBuilder {
    return (modal) => createSlideAnimation(modal, [0.9, '100%'], FULLY_VISIBLE).easing('ease').duration(300);
  }

  leaveToRight(): AnimationBuilder {
    return (modal) =>
      createSlideAnimation(modal, FULLY_VISIBLE, [0.9, '100%']).easing('ease-out').duration(250);
  }

  leaveToLeft(): AnimationBuilder {
    return (modal) =>
      createSlideAnimation(modal, FULLY_VISIBLE, [0.9, '-100%']).easing('ease-out').duration(250);
  }

  enterInstant(): AnimationBuilder {
    return (modal) => createSlideAnimation(modal, [0, '100%'], FULLY_VISIBLE).easing('ease-in').duration(1);
  }

  leaveInstant(): AnimationBuilder {
    // Plays the entrance backwards, so the content ends shifted by 100% with opacity 0, and the
    // backdrop fades out too.
    return (modal) => this.enterInstant()(modal).direction('reverse');
  }
}

function createSlideAnimation(modal: HTMLElement, from: ModalPosition, to: ModalPosition): Animation {
  const root = modal.shadowRoot ?? modal;
  const backdrop = root.querySelector('ion-backdrop') as HTMLElement;
  const content = root.querySelector('.modal-wrapper') as HTMLElement;
  const invisible = 0.01;
  const visible = 'var(--backdrop-opacity)';
  // Compared by reference: an equal pair written inline as the target would count as closing and
  // fade the backdrop out.
  const isOpening = to === FULLY_VISIBLE;
  const backdropAnimation = createAnimation()
    .addElement(backdrop)
    .fromTo('opacity', isOpening ? invisible : visible, isOpening ? visible : invisible);
  const contentAnimation = createAnimation()
    .addElement(content)
    .keyframes([
      { offset: 0, opacity: from[0], transform: `translateX(${from[1]})` },
      { offset: 1, opacity: to[0], transform: `translateX(${to[1]})` },
    ]);
  return createAnimation().addAnimation([backdropAnimation, contentAnimation]);
}

/**
 * Created without injection, which works because the class has no dependencies. The exported
 * builders are shared, but each call creates a new animation.
 */
const animations = new ModalAnimationsService();
export const enterAnimation = animations.enterFromRight();
export const leaveAnimation = animations.leaveToRight();
