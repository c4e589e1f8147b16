// Draws QR codes.

/** Returns a PNG as a data address. */
export async function drawQrCode(text: string): Promise<string> {
  const { default: qrcode } = await import("qrcode");
  return qrcode.toDataURL(text, { width: 280, margin: 2, errorCorrectionLevel: "M" });
}
