// `import styles from './screen.css' with { type: 'text' }` gives a stylesheet as text, for `addStyles`.
declare module '*.css' {
  const text: string;
  export default text;
}
