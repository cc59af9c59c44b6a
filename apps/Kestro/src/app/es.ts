/*
 * Collects the Spanish texts for the check-in. It has the same areas in the same order as the
 * English list, so both languages merge alike.
 */
import checkIn from '@app/check-in/i18n/es.json';
import platform from '@app/platform/i18n/es.json';
import session from '@app/session/i18n/es.json';
import shared from '@app/shared/i18n/es.json';
import signUp from '@app/sign-up/i18n/es.json';

/**
 * Only the `validate` part of the sign-up texts is passed on, under its own key. Any other sign-up
 * text that the check-in uses has to be added here and in the English list.
 */
export default [checkIn, platform, session, shared, { validate: signUp.validate }];
