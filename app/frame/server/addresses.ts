/** An IPv4 address as people know it: a server that also listens on IPv6 sees '::ffff:192.0.2.1'. */
export function plainAddress(ip: string): string {
  return ip.replace(/^::ffff:(?=\d+\.)/i, '');
}
