import type { Invoice } from '@common/wire/payments/invoices';
import type { LetterTemplate, RecipientDetails } from '../../letters';

/**
 * Whether something can be paid in the app. Some clubs only take other payments, and some products can only be paid in
 * cash.
 */
interface Payable {
  canPayInApp: boolean;
  link: string;
}

const paymentInstructions = {
  en: ({ canPayInApp, link }: Payable) =>
    canPayInApp
      ? `Pay here: ${link}`
      : `Please pay the club directly. You can see the details in the app: ${link}`,
  es: ({ canPayInApp, link }: Payable) =>
    canPayInApp
      ? `Paga aquí: ${link}`
      : `Págalo directamente al club. Tienes los detalles en la app: ${link}`,
};

interface PaymentRequest extends RecipientDetails, Payable {
  what: string;
  /** The name of what this invoice replaces, or an empty text. */
  replacedTitle: string;
  /** The full name of the person who was asked to pay. */
  payer: string;
  /** The event, and what the treasurer has added. */
  about: string[];
  total: string;
  first: string;
  instalments: number;
  due: string;
}

export const paymentRequestLetter: LetterTemplate<PaymentRequest> = {
  en: ({ club, what, replacedTitle, payer, isForReader, about, total, first, instalments, due, ...way }) => ({
    subject: `${club}: ${what}`,
    text: [
      isForReader ? what : `${what}, for ${payer}`,
      ...(replacedTitle ? [`This replaces “${replacedTitle}”.`] : []),
      ...about,
      instalments > 1
        ? `${total} in ${instalments} instalments. The first one, ${first}, is due on ${due}.`
        : `${total}, due on ${due}.`,
      paymentInstructions.en(way),
    ].join('\n\n'),
  }),
  es: ({ club, what, replacedTitle, payer, isForReader, about, total, first, instalments, due, ...way }) => ({
    subject: `${club}: ${what}`,
    text: [
      isForReader ? what : `${what}, para ${payer}`,
      ...(replacedTitle ? [`Sustituye a «${replacedTitle}».`] : []),
      ...about,
      instalments > 1
        ? `${total} en ${instalments} plazos. El primero, de ${first}, vence el ${due}.`
        : `${total}, vence el ${due}.`,
      paymentInstructions.es(way),
    ].join('\n\n'),
  }),
};

interface PaymentReminder extends RecipientDetails, Payable {
  payer: string;
  bills: { what: string; amount: string; due: string }[];
  /** Set if there are several invoices. */
  total?: string;
}

export const paymentReminderLetter: LetterTemplate<PaymentReminder> = {
  en: ({ club, name, payer, isForReader, bills, total, ...way }) => ({
    subject: `${club}: A payment is due`,
    text: [
      `Hello ${name},`,
      isForReader ? 'You still have to pay:' : `You still have to pay for ${payer}:`,
      bills.map(({ what, amount, due }) => `${what}: ${amount}, due on ${due}`).join('\n'),
      ...(total ? [`${total} in total.`] : []),
      paymentInstructions.en(way),
    ].join('\n\n'),
  }),
  es: ({ club, name, payer, isForReader, bills, total, ...way }) => ({
    subject: `${club}: Hay un pago pendiente`,
    text: [
      `Hola, ${name}:`,
      isForReader ? 'Tienes pendiente de pago:' : `Tienes pendiente de pago, para ${payer}:`,
      bills.map(({ what, amount, due }) => `${what}: ${amount}, vence el ${due}`).join('\n'),
      ...(total ? [`${total} en total.`] : []),
      paymentInstructions.es(way),
    ].join('\n\n'),
  }),
};

interface NeededRefund extends RecipientDetails {
  /** The person whom the club hasn’t accepted. */
  member: string;
  bills: { what: string; amount: string; reference: string }[];
  total: string;
}

/** Tells treasurers that somebody has paid, but won’t join the club. */
export const refundNeededLetter: LetterTemplate<NeededRefund> = {
  en: ({ club, name, member, bills, total }) => ({
    subject: `${club}: ${member} isn’t joining, but ${total} has been paid`,
    text: [
      `Hello ${name},`,
      `${member} isn’t joining the club, but this has already been paid:`,
      listInvoices(bills),
      'Please refund the money, unless you’ve agreed something else.',
    ].join('\n\n'),
  }),
  es: ({ club, name, member, bills, total }) => ({
    subject: `${club}: ${member} no entra en el club, pero ya se han pagado ${total}`,
    text: [
      `Hola, ${name}:`,
      `${member} no entra en el club, pero esto ya se ha pagado:`,
      listInvoices(bills),
      'Devuelve el dinero, si no habéis acordado otra cosa.',
    ].join('\n\n'),
  }),
};

const listInvoices = (bills: NeededRefund['bills']) =>
  bills.map(({ what, amount, reference }) => `${what}: ${amount} (${reference})`).join('\n');

type PaymentType = NonNullable<Invoice['paymentType']>;

const paymentTypeTexts: Record<'en' | 'es', Record<PaymentType, string>> = {
  en: {
    STRIPE: 'by card',
    GOCARDLESS: 'by direct debit',
    CASH: 'in cash',
    BACS: 'by bank transfer',
    POS: 'by card at the club',
    CREDIT: 'with a credit',
  },
  es: {
    STRIPE: 'con tarjeta',
    GOCARDLESS: 'por domiciliación',
    CASH: 'en efectivo',
    BACS: 'por transferencia',
    POS: 'con tarjeta en el club',
    CREDIT: 'con un abono',
  },
};

interface Receipt extends RecipientDetails {
  payer: string;
  reference: string;
  what: string;
  amount: string;
  /** Empty if the invoice isn’t paid. */
  day: string;
  way: PaymentType | null;
}

export const receiptLetter: LetterTemplate<Receipt> = {
  en: ({ club, name, payer, isForReader, reference, what, amount, day, way }) => ({
    subject: `${club}: Your receipt`,
    text: [
      `Hello ${name},`,
      [`${what}${isForReader ? '' : `, for ${payer}`}`, amount, `Reference: ${reference}`].join('\n'),
      day ? `Paid on ${day}${way ? `, ${paymentTypeTexts.en[way]}` : ''}. Thank you!` : 'Not paid yet.',
    ].join('\n\n'),
  }),
  es: ({ club, name, payer, isForReader, reference, what, amount, day, way }) => ({
    subject: `${club}: Tu recibo`,
    text: [
      `Hola, ${name}:`,
      [`${what}${isForReader ? '' : `, para ${payer}`}`, amount, `Referencia: ${reference}`].join('\n'),
      day ? `Pagado el ${day}${way ? `, ${paymentTypeTexts.es[way]}` : ''}. ¡Gracias!` : 'Aún sin pagar.',
    ].join('\n\n'),
  }),
};

interface RegistrationForm extends RecipientDetails {
  /** The member whose details the form asks for. */
  member: string;
  link: string;
}

export const registrationFormLetter: LetterTemplate<RegistrationForm> = {
  en: ({ club, name, member, isForReader, link }) => ({
    subject: `${club}: Your registration form`,
    text: [
      `Hello ${name},`,
      isForReader
        ? `${club} still needs some details from you. It only takes a few minutes.`
        : `${club} still needs some details about ${member}. It only takes a few minutes.`,
      `Open the form: ${link}`,
    ].join('\n\n'),
  }),
  es: ({ club, name, member, isForReader, link }) => ({
    subject: `${club}: Tu formulario de inscripción`,
    text: [
      `Hola, ${name}:`,
      isForReader
        ? `A ${club} todavía le faltan algunos datos tuyos. Solo te llevará unos minutos.`
        : `A ${club} todavía le faltan algunos datos de ${member}. Solo te llevará unos minutos.`,
      `Abre el formulario: ${link}`,
    ].join('\n\n'),
  }),
};
