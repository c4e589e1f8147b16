// A code for a phone's camera.

/** As a PNG data address. */
export async function drawQrCode(text: string): Promise<string> {
  const { default: qrcode } = await import("qrcode");
  return qrcode.toDataURL(text, { width: 280, margin: 2, errorCorrectionLevel: "M" });
}
