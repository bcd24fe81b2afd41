/**
 * The Node.js that a package brings along, beside all that it runs. The ending lets the application find the script that
 * starts it, which has the plain name.
 */
export const PACKAGED_NODE = 'orvane-app';
