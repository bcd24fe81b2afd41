/** Shows a text over the view until the user has read it. */
export type ShowAlertDialog = (dialog: { title: string; description: string }) => void;
