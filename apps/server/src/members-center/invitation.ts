/** The mail that brings somebody into a club. Its two paragraphs may be the club's own. */
export const invitationMail = `<html><body class="mail">
<h1 style="font-size:22px;font-weight:bold;margin-bottom:16px">!{clubName}</h1>
<p style="margin-bottom:16px">Hello !{firstName},</p>
<p id="first" style="margin-bottom:16px">!{clubName} now runs its teams, matches and payments with Brivel, and you are on the list.</p>
<p id="second" style="margin-bottom:16px">Please look through your details first. After that you can install the app.</p>
<p style="margin-bottom:16px"><strong>Check my details</strong></p>
<p style="margin-bottom:16px">Sent with Brivel</p>
</body></html>`;
