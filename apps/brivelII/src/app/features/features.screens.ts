import type { ModalLoader } from '@app/shared/modal.service';

// Modals of this area that other areas can open.

/** The help page of a feature. Open it with `TutorialOpenerService`. */
export const featurePage: ModalLoader<{ key1: string; key2: string; directModal: boolean }, void> = () =>
  import('./pages/feature.page').then((m) => m.FeaturePageComponent);

/**
 * Demos of the app's main features for administrators. With `isPreview`, they start with the guide that is named in the
 * URL, for example `?page=products`, so that its authors can check it.
 */
export const onboardingDemos: ModalLoader<{ isPreview: boolean; isMobileOverride: boolean }, void> = () =>
  import('./pages/onboarding-demos.page').then((m) => m.OnboardingDemosComponent);
