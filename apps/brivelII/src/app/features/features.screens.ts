import type { ModalLoader } from '@app/shared/modal.service';

// What other areas may open here.

/** The help page of one feature. Open it with `TutorialOpenerService`. */
export const featurePage: ModalLoader<{ key1: string; key2: string; directModal: boolean }, void> = () =>
  import('./pages/feature.page').then((m) => m.FeaturePageComponent);

/** The demos of the app's main features, for administrators. With `isPreview` the guide that the address names. */
export const onboardingDemos: ModalLoader<{ isPreview: boolean; isMobileOverride: boolean }, void> = () =>
  import('./pages/onboarding-demos.page').then((m) => m.OnboardingDemosComponent);
