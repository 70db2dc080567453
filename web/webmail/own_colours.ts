/** Mail that sets any colour counts on white paper; all other mail can follow a dark page. */
export const hasOwnColours = (content: Element) =>
    content.matches(coloured) || content.querySelector(coloured) !== null;

const coloured = "[color], [bgcolor], [text], [style*='color' i], [style*='background' i]";
